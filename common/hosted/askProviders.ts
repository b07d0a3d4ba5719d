/*
 * Puts one question to several model providers through the hosted service and hands back their
 * combined answer. `askProviders` builds the request for `callHosted` and checks that the answer
 * has text before the question's own `read` shapes the result. It sends the prompt and the
 * attachment as given, so a caller shortens texts with `boundedFor` and checks its input with
 * `missingText` beforehand.
 */
import { isJsonObject, type JsonObject, trimmedText } from "../lib/json.js";
import { withoutSecrets } from "../lib/redaction.js";
import {
  callHosted,
  type HostedDependencies,
  type SignInWords,
  validationFailure,
} from "./callHosted.js";
import type { HostedResult } from "./hosted.js";

export const DEFAULT_PROVIDERS = ["openai", "anthropic"];

/** What the operator expects from each question. */
const ANSWERS = { review: "review", compare: "comparison" } as const;

/** A question that the service puts to several model providers, and whose answers it combines. */
interface ProvidersQuestion<Answer> {
  /**
   * Picks the word for the failure message and begins the substitute request id.
   */
  name: keyof typeof ANSWERS;
  prompt: string;
  persona: string;
  providers: string[];
  attachment?: { filename: string; text: string };
  words: SignInWords;
  unreachable: string;
  read(answer: JsonObject, joined: { synthesizedResponse: string; requestId: string }): Answer;
}

export function askProviders<Answer>(
  question: ProvidersQuestion<Answer>,
  dependencies: HostedDependencies,
): Promise<HostedResult<{ response: Answer }>> {
  const { name, attachment, read } = question;
  return callHosted<{ response: Answer }>(
    {
      path: "/v1/veldrum/synthesize",
      body: {
        prompt: question.prompt,
        providers: question.providers,
        system_prompt: question.persona,
        synthesis_strategy: "comprehensive",
        validate_citations: false,
        include_attachments_in_context: attachment !== undefined,
        ...(attachment && {
          attachments: [
            {
              filename: attachment.filename,
              content_type: "text",
              text_content: attachment.text,
              was_redacted: false,
            },
          ],
        }),
      },
      ...question.words,
      unreachable: question.unreachable,
      read(json) {
        // An answer that isn't an object becomes an empty one, so it fails the text check below
        // like any other answer without text.
        const answer = isJsonObject(json) ? json : {};
        const { synthesized_response: text, request_id: id } = answer;
        if (typeof text !== "string" || !text.trim()) {
          return validationFailure(`The service's answer held no ${ANSWERS[name]}.`);
        }
        // A missing or empty id is replaced by the name and the current time in milliseconds, such
        // as `review-1700000000000`.
        const requestId = typeof id === "string" && id ? id : `${name}-${Date.now()}`;
        // This calls the question's `read`, since a method's own name isn't in scope in its body.
        return { ok: true, response: read(answer, { synthesizedResponse: text, requestId }) };
      },
    },
    dependencies,
  );
}

/** Cuts a text that is too long to send, and marks what was left out. */
export function boundedFor(text: string, maxLength: number, what: string): string {
  // Secrets go first: a cut through the middle of one could leave a part that is no longer
  // recognised.
  const trimmed = withoutSecrets(text).trim();
  // The note comes on top of the limit. With a `maxLength` of 10 and the note "cut", a longer text
  // ends up with 17 characters.
  return trimmed.length > maxLength ? `${trimmed.slice(0, maxLength)}\n\n[${what}]` : trimmed;
}

/** A sentence about the first field without text, or undefined when all have some. */
export function missingText(input: JsonObject, fields: readonly string[]): string | undefined {
  const missing = fields.find((field) => !trimmedText(input[field]));
  return missing && `${missing} must be a non-empty string`;
}

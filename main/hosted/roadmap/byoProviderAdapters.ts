/**
 * Calls one model provider with the operator's own API key to get a roadmap. No other provider or
 * model is tried, and errors never contain the key or the provider's text.
 */
import type { ByoProvider } from "../../../common/account/account.js";
import { fetchAccountJson, jsonPost } from "../../../common/account/accountFetch.js";
import { errorMessageOf } from "../../../common/lib/errorMessage.js";
import {
  isJsonObject,
  type JsonObject,
  type JsonValue,
  membersOf,
  objectsIn,
  parseJson,
  textOrEmpty,
} from "../../../common/lib/json.js";
import { outsideAddress } from "../outsideServices.js";

/** The same limit that the hosted service gives a provider. */
const PROVIDER_TIMEOUT_MS = 150_000;
const PROVIDER_RESPONSE_LIMIT_BYTES = 1024 * 1024;

export interface StructuredRoadmapCall {
  provider: ByoProvider;
  model: string;
  apiKey: string;
  systemPrompt: string;
  userPrompt: string;
  /** The schema of the roadmap. */
  jsonSchema: JsonObject;
  maxOutputTokens: number;
  fetch: typeof globalThis.fetch;
  outsideBase: string | null;
}

interface StructuredRoadmapResult {
  payload: JsonObject;
  actualModel: string;
  inputTokens: number;
  outputTokens: number;
}

export class ProviderAdapterError extends Error {
  override name = "ProviderAdapterError";

  constructor(
    readonly code: string,
    /** The model that answered, if it isn't the requested one. */
    readonly reportedModel?: string,
  ) {
    super(code);
  }
}

interface ProviderRequest {
  address: string;
  headers: Record<string, string>;
  body: JsonObject;
  read(answer: JsonObject): {
    payload: JsonValue | undefined;
    model: JsonValue | undefined;
    inputTokens: JsonValue | undefined;
    outputTokens: JsonValue | undefined;
  };
}

export async function callStructuredRoadmap(
  call: StructuredRoadmapCall,
): Promise<StructuredRoadmapResult> {
  const { provider, model, apiKey, outsideBase } = call;
  if (!apiKey) throw new ProviderAdapterError("provider_credentials_unavailable");
  const { address, headers, body, read } = PROVIDERS[provider](call);
  const answer = await fetchAccountJson(
    outsideAddress(address, provider, outsideBase),
    jsonPost(body, headers),
    {
      timeoutMs: PROVIDER_TIMEOUT_MS,
      maxBytes: PROVIDER_RESPONSE_LIMIT_BYTES,
      secrets: [apiKey],
      fetch: call.fetch,
    },
  ).catch((error) => {
    const timedOut = /timed out/i.test(errorMessageOf(error));
    throw new ProviderAdapterError(timedOut ? "provider_timeout" : "provider_transport_error");
  });
  if (!answer.ok) throw new ProviderAdapterError(`provider_http_error:${answer.status}`);
  if (!answer.data) throw new ProviderAdapterError("provider_response_not_an_object");
  const { payload, model: reported, inputTokens, outputTokens } = read(answer.data);
  const result = {
    payload: payloadOf(payload),
    actualModel: textOrEmpty(reported),
    inputTokens: tokenCount(inputTokens),
    outputTokens: tokenCount(outputTokens),
  };
  verifyModelIdentity(provider, model, result.actualModel);
  return result;
}

function payloadOf(payload: JsonValue | undefined): JsonObject {
  const json = typeof payload === "string" ? parseJson(payload) : payload;
  if (typeof payload === "string" && json === undefined) {
    throw new ProviderAdapterError("provider_returned_invalid_json");
  }
  if (!isJsonObject(json)) throw new ProviderAdapterError("provider_did_not_return_json_object");
  return json;
}

function tokenCount(value: JsonValue | undefined): number {
  const count = typeof value === "string" || typeof value === "number" ? Number(value) : 0;
  return Number.isFinite(count) && count > 0 ? Math.floor(count) : 0;
}

function verifyModelIdentity(provider: ByoProvider, expected: string, actual: string): void {
  const model = provider === "google" ? actual.replace(/^models\//, "") : actual;
  if (model !== expected) {
    throw new ProviderAdapterError("provider_reported_unexpected_model", actual);
  }
}

const PROVIDERS: Record<ByoProvider, (call: StructuredRoadmapCall) => ProviderRequest> = {
  anthropic: (call) => ({
    address: "https://api.anthropic.com/v1/messages",
    headers: { "x-api-key": call.apiKey, "anthropic-version": "2023-06-01" },
    // Thinking is on by default and would use up the granted tokens. Sampling parameters with other
    // values than the defaults are refused.
    body: {
      model: call.model,
      max_tokens: call.maxOutputTokens,
      thinking: { type: "disabled" },
      system: call.systemPrompt,
      messages: [{ role: "user", content: call.userPrompt }],
      tools: [
        {
          name: "emit_roadmap",
          description: "Emit the Corvane GeneratedRoadmap JSON object.",
          input_schema: call.jsonSchema,
        },
      ],
      tool_choice: { type: "tool", name: "emit_roadmap" },
    },
    read({ content, model, usage }) {
      const tool = objectsIn(content).find(
        ({ type, name }) => type === "tool_use" && name === "emit_roadmap",
      );
      const { input_tokens: inputTokens, output_tokens: outputTokens } = membersOf(usage);
      return { payload: tool?.input, model, inputTokens, outputTokens };
    },
  }),
  openai: (call) =>
    chatCompletion("https://api.openai.com", call, call.systemPrompt, {
      type: "json_schema",
      json_schema: { name: "corvane_roadmap", strict: true, schema: call.jsonSchema },
    }),
  kimi: (call) =>
    chatCompletion(
      "https://api.moonshot.ai",
      call,
      `${call.systemPrompt}\nReturn one JSON object matching this schema exactly:\n${JSON.stringify(call.jsonSchema)}`,
      { type: "json_object" },
    ),
  google: (call) => ({
    address: `https://generativelanguage.googleapis.com/v1beta/models/${encodeURIComponent(call.model)}:generateContent`,
    headers: { "x-goog-api-key": call.apiKey },
    body: {
      system_instruction: { parts: [{ text: call.systemPrompt }] },
      contents: [{ role: "user", parts: [{ text: call.userPrompt }] }],
      generationConfig: {
        maxOutputTokens: call.maxOutputTokens,
        responseMimeType: "application/json",
        responseJsonSchema: call.jsonSchema,
      },
    },
    read({ candidates, modelVersion, usageMetadata }) {
      const [candidate] = Array.isArray(candidates) ? candidates : [];
      const { parts } = membersOf(membersOf(candidate).content);
      const { promptTokenCount, candidatesTokenCount } = membersOf(usageMetadata);
      return {
        payload: objectsIn(parts).find((part) => "text" in part)?.text,
        model: modelVersion,
        inputTokens: promptTokenCount,
        outputTokens: candidatesTokenCount,
      };
    },
  }),
};

function chatCompletion(
  origin: string,
  call: StructuredRoadmapCall,
  systemPrompt: string,
  responseFormat: JsonObject,
): ProviderRequest {
  return {
    address: `${origin}/v1/chat/completions`,
    headers: { Authorization: `Bearer ${call.apiKey}` },
    body: {
      model: call.model,
      max_completion_tokens: call.maxOutputTokens,
      messages: [
        { role: "system", content: systemPrompt },
        { role: "user", content: call.userPrompt },
      ],
      response_format: responseFormat,
    },
    read({ choices, model, usage }) {
      const [choice] = Array.isArray(choices) ? choices : [];
      const { prompt_tokens: inputTokens, completion_tokens: outputTokens } = membersOf(usage);
      const payload = membersOf(membersOf(choice).message).content;
      return { payload, model, inputTokens, outputTokens };
    },
  };
}

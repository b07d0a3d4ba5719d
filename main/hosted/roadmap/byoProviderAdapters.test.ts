import { expect, it, onTestFinished, test } from "vitest";
import type { JsonObject, JsonValue } from "../../../common/lib/json.js";
import { serveLocally } from "../../platform/testing/localServer.js";
import { callStructuredRoadmap, type StructuredRoadmapCall } from "./byoProviderAdapters.js";
import { roadmapCanonicalJson } from "./byoRoadmapContract.js";

const call = {
  model: "model/1",
  apiKey: "the-key",
  systemPrompt: "s",
  userPrompt: "u",
  jsonSchema: { type: "object" },
  maxOutputTokens: 5,
  fetch: globalThis.fetch,
};

async function ask(provider: StructuredRoadmapCall["provider"], answer: JsonValue, status = 200) {
  const asked: string[] = [];
  const server = await serveLocally((request, response) => {
    asked.push(`${request.url}`);
    response.writeHead(status).end(JSON.stringify(answer));
  });
  onTestFinished(() => server.close());
  const result = await callStructuredRoadmap({ ...call, provider, outsideBase: server.origin });
  return { ...result, asked };
}

const chat = (content: JsonValue, model = call.model): JsonObject => ({
  model,
  choices: [{ message: { content } }],
  usage: { prompt_tokens: "12.7", completion_tokens: -1 },
});

test("each provider is asked in its own way, and its model's name is held to the one asked", async () => {
  const google = {
    modelVersion: "models/model/1",
    candidates: [{ content: { parts: [{ thought: true }, { text: '{"a":1}' }] } }],
  };
  expect(await ask("google", google)).toMatchObject({
    payload: { a: 1 },
    asked: ["/google/v1beta/models/model%2F1:generateContent"],
  });
  expect(await ask("kimi", chat({ a: 2 }))).toEqual({
    payload: { a: 2 },
    actualModel: "model/1",
    inputTokens: 12,
    outputTokens: 0,
    asked: ["/kimi/v1/chat/completions"],
  });
});

it.each([
  [chat("[]"), 200, "provider_did_not_return_json_object"],
  [chat("not json"), 200, "provider_returned_invalid_json"],
  [chat("{}", "other"), 200, "provider_reported_unexpected_model"],
  [{ error: "the-key" }, 429, "provider_http_error:429"],
  [[], 200, "provider_response_not_an_object"],
])("%j with status %s fails as %s", async (answer, status, code) => {
  await expect(ask("openai", answer, status)).rejects.toMatchObject({ code, message: code });
});

test("a roadmap is hashed over one text", () => {
  expect(roadmapCanonicalJson({ b: -0, "9": "é", "10": [true], c: undefined })).toBe(
    '{"10":[true],"9":"é","b":0}',
  );
});

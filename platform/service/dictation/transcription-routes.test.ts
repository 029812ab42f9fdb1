import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { expect, onTestFinished, test } from "vitest";
import { startModelEndpoint } from "../../../tests/helpers/model-endpoint.ts";
import type { Environment } from "../settings.ts";
import { signIn } from "../sync/testing.ts";
import { ask } from "../test-requests.ts";
import { startTestService } from "../testing.ts";

async function start(env?: Environment) {
  const service = await startTestService({ env });
  onTestFinished(() => service.close());
  const anna = await signIn(service.url, "anna");
  const transcribe = async ({ sound = "hum", spaceId = anna.spaceId, token = anna.token } = {}) => {
    const form = new FormData();
    form.append("audio", new File([sound], "recording.webm", { type: "audio/webm" }));
    form.append("spaceId", spaceId);
    form.append("language", "en");
    const { status, body } = await ask(service.url, "POST /transcribe", form, token);
    return body.text ?? (status === 502 ? body.error : status);
  };
  return { service, transcribe };
}

test("counts the dictations of members, unless it was told what the next one holds", async () => {
  const { service, transcribe } = await start();
  const ben = await signIn(service.url, "ben");
  expect(await transcribe()).toBe("dictation 1");
  await ask(service.url, "POST /dev/transcript", { text: "" });
  expect(await transcribe({ sound: "" })).toBe(400);
  expect(await transcribe({ spaceId: ben.spaceId })).toBe(403);
  expect(await transcribe({ token: "" })).toBe(401);
  expect(await transcribe()).toBe("");
  expect(await transcribe()).toBe("dictation 2");
});

test("makes up no words where a model answers that can't listen", async () => {
  const { transcribe } = await start({ MODEL_URL: "http://127.0.0.1:9/v1" });
  expect(await transcribe()).toBe(501);
});

test("what was said is written in its own language, whatever that of the program is", async () => {
  const endpoint = await startModelEndpoint();
  onTestFinished(() => endpoint.close());
  const { transcribe } = await start({ MODEL_URL: endpoint.url, TRANSCRIPTION_MODEL: "ear" });
  expect(await transcribe()).toBe("ear heard 3 bytes in its own language");
});

test.each([{ error: "No ears." }, { error: { message: "No ears." } }])(
  "an error with the status of an answer is no silence: %j",
  async (answer) => {
    const endpoint = createServer((_request, response) => {
      response.setHeader("Content-Type", "application/json").end(JSON.stringify(answer));
    }).listen(0, "127.0.0.1");
    onTestFinished(() => void endpoint.close());
    await once(endpoint, "listening");
    const { port } = endpoint.address() as AddressInfo;
    const env = { MODEL_URL: `http://127.0.0.1:${port}/v1`, TRANSCRIPTION_MODEL: "ear" };
    const { transcribe } = await start(env);
    expect(await transcribe()).toContain("No ears.");
  },
);

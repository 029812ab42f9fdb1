import { expect, onTestFinished, test } from "vitest";
import { signIn } from "../sync/testing.ts";
import { ask } from "../test-requests.ts";
import { startTestService } from "../testing.ts";

test("counts the dictations of members, unless it was told what the next one holds", async () => {
  const service = await startTestService();
  onTestFinished(() => service.close());
  const anna = await signIn(service.url, "anna");
  const ben = await signIn(service.url, "ben");
  const transcribe = async ({ sound = "hum", spaceId = anna.spaceId, token = anna.token } = {}) => {
    const form = new FormData();
    form.append("audio", new File([sound], "recording.webm", { type: "audio/webm" }));
    form.append("spaceId", spaceId);
    const { status, body } = await ask(service.url, "POST /transcribe", form, token);
    return body.text ?? status;
  };

  expect(await transcribe()).toBe("dictation 1");
  await ask(service.url, "POST /dev/transcript", { text: "" });
  expect(await transcribe({ sound: "" })).toBe(400);
  expect(await transcribe({ spaceId: ben.spaceId })).toBe(403);
  expect(await transcribe({ token: "" })).toBe(401);
  expect(await transcribe()).toBe("");
  expect(await transcribe()).toBe("dictation 2");
});

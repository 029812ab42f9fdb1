import { expect, onTestFinished, test } from "vitest";
import { signIn } from "../sync/testing.ts";
import { ask } from "../test-requests.ts";
import { startTestService } from "../testing.ts";

test("each secret field gets a reference, which says nothing of the secret", async () => {
  const { url, close } = await startTestService();
  onTestFinished(close);
  const { token } = await signIn(url, "anna");
  const secrets = { password: "open sesame", pin: "open sesame" };
  const { status, body } = await ask(url, "POST /preview/secrets", { secrets }, token);
  const reference = { secretId: expect.stringMatching(/^[0-9a-f-]{36}$/) };
  expect([status, body]).toEqual([200, { password: reference, pin: reference }]);
  expect(body.pin.secretId).not.toBe(body.password.secretId);
  expect((await ask(url, "POST /preview/secrets", { secrets })).status).toBe(401);
});

import { expect, onTestFinished, test, vi } from "vitest";
import { signIn } from "../sync/testing.ts";
import { ask } from "../test-requests.ts";
import { startTestService } from "../testing.ts";

test("prints a user's report on one line, and refuses a blank one", async () => {
  const print = vi.fn();
  const service = await startTestService({ print });
  onTestFinished(() => service.close());
  const anna = await signIn(service.url, "anna");
  const report = (message: string, token = anna.token) =>
    ask(service.url, "POST /support/report", { message }, token);
  print.mockClear();

  expect((await report(" \n")).status).toBe(400);
  expect((await report("Help", "")).status).toBe(401);
  expect((await report("It is\nbroken")).body).toEqual({ conversationId: expect.any(String) });
  expect(print.mock.calls).toEqual([
    [expect.stringMatching(/^report from anna\S+: It is broken$/)],
  ]);
});

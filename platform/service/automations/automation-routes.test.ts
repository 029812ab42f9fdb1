import { expect, onTestFinished, test } from "vitest";
import { signIn } from "../sync/testing.ts";
import { ask } from "../test-requests.ts";
import { startTestService } from "../testing.ts";

test("the work scan is turned on only in a space of the user", async () => {
  const { url, close } = await startTestService();
  onTestFinished(close);
  const [anna, ben] = [await signIn(url, "anna"), await signIn(url, "ben")];
  const scan = async ({ token } = anna) =>
    (await ask(url, "POST /automations/work-scan", { spaceId: anna.spaceId, runNow: true }, token))
      .status;
  expect([await scan(anna), await scan(ben)]).toEqual([200, 404]);
});

import { expect, onTestFinished, test } from "vitest";
import { signIn } from "../sync/testing.ts";
import { ask } from "../test-requests.ts";
import { startTestService } from "../testing.ts";
import { openTestComputer, registerDevice } from "./testing.ts";

test("the first device that is back shows what its user was told meanwhile", async () => {
  const { close, url } = await startTestService();
  onTestFinished(close);
  const anna = await signIn(url, "anna");
  const { id: computerId, machineToken: token } = await registerDevice(url, anna);
  const older = Array.from({ length: 9 }, (_, day) => `Day${day} 0`);
  for (const text of [...older, "Tea 1", "Backup 1", "Tea 2"]) {
    const [title, body] = text.split(" ");
    await ask(url, "POST /dev/notify", { email: anna.email, threadId: "t", title, body });
  }
  const { received } = await openTestComputer(url, { computerId, token });
  const shown = () =>
    received.flatMap((message) =>
      message.type === "rpc" && message.method === "computer.notify" ? [message.params] : [],
    );
  await expect.poll(() => shown().slice(-2)).toMatchObject([{ body: "1" }, { body: "2" }]);
  expect(shown()).toHaveLength(10);

  await ask(url, "POST /dev/notify", { email: anna.email, threadId: "t", title: "Tea", body: "3" });
  await expect.poll(shown).toHaveLength(11);
});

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
  const older = Array.from({ length: 9 }, (_, day) => `t Day${day} 0`);
  for (const text of [...older, "t Tea 1", "other Tea 1", "t Tea 2"]) {
    const [threadId, title, body] = text.split(" ");
    await ask(url, "POST /dev/notify", { email: anna.email, threadId, title, body });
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

test("a notification waits until a device has shown it, which then takes it back from the others", async () => {
  const { close, url } = await startTestService();
  onTestFinished(close);
  const anna = await signIn(url, "anna");
  const tell = (title: string) =>
    ask(url, "POST /dev/notify", { email: anna.email, threadId: "t", title, body: "" });
  /** Without a result the device never answers. */
  const open = async (deviceId: string, result?: object) => {
    const { id: computerId, machineToken: token } = await registerDevice(url, anna, { deviceId });
    const calls: string[] = [];
    const { socket } = await openTestComputer(url, { computerId, token }, (call, send) => {
      const { id, method, params } = call;
      calls.push(`${method.replace("computer.", "")} ${(params as { title: string }).title}`);
      if (result) send({ type: "rpc-response", id, result });
    });
    return { calls, socket };
  };

  const locked = await open("locked");
  const refusing = await open("refusing", { success: false });
  await tell("Tea");
  await expect.poll(() => [locked.calls, refusing.calls]).toEqual([["notify Tea"], ["notify Tea"]]);
  refusing.socket.close();
  expect((await open("refusing", { success: false })).calls).toEqual(["notify Tea"]);

  // Older programs answer nothing else.
  const opened = await open("opened", {});
  await expect.poll(() => locked.calls).toEqual(["notify Tea", "dropNotification Tea"]);
  await tell("Soup");
  await expect.poll(() => locked.calls.at(-1)).toBe("dropNotification Soup");
  expect(opened.calls).toEqual(["notify Tea", "notify Soup"]);
  expect((await open("late")).calls).toEqual([]);
});

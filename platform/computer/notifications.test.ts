import { expect, test, vi } from "vitest";
import { answerCall } from "./calls.ts";
import { notificationMethods } from "./notifications.ts";

function startDevice() {
  const tellPrograms = vi.fn();
  const methods = notificationMethods(tellPrograms);
  const service = new AbortController();
  const call = async (method: string, params: object, { signal } = service) => {
    const caller = { isBusy: false, send() {} };
    const answer = await answerCall(
      methods,
      { type: "rpc", id: "1", method, params },
      { caller, signal: AbortSignal.any([signal]) },
    );
    return "result" in answer ? answer.result : answer.error;
  };
  return {
    service,
    shown: () => tellPrograms.mock.calls.map(([{ title, body }]) => title + body),
    notify: (userId: string, title: string, body = "", threadId = "t") =>
      call("computer.notify", { userId, title, body, threadId }),
    drop: (userId: string, title: string) => call("computer.dropNotification", { userId, title }),
    openProgram: async (...userIds: string[]) => {
      const program = new AbortController();
      await call("computer.setNotifyUsers", { userIds }, program);
      return () => program.abort();
    },
  };
}

const [told, untold] = [{ success: true }, { success: false }];

test("a notification counts as told once a program runs in which its user is signed in", async () => {
  const { notify, openProgram, shown } = startDevice();
  const closeBens = await openProgram("ben", "cleo");
  const annas = notify("anna", "Tea");
  expect(await notify("cleo", "Soup")).toEqual(told);
  expect(shown()).toEqual(["Soup"]);
  closeBens();
  const bens = notify("ben", "Cake");
  await openProgram("anna");
  expect(await annas).toEqual(told);
  await openProgram("ben");
  expect(await bens).toEqual(told);
  expect(shown()).toEqual(["Soup", "Tea", "Cake"]);
});

test("what another device has shown, a newer one replaces or the service will tell again is not shown", async () => {
  const { drop, notify, openProgram, service, shown } = startDevice();
  const outdated = [notify("anna", "Backup", "1"), notify("anna", "Shown")];
  const ofOther = notify("anna", "Backup", "0", "other");
  const newest = notify("anna", "Backup", "2");
  await drop("anna", "Shown");
  expect(await Promise.all(outdated)).toEqual([untold, untold]);
  await openProgram("anna");
  expect(await Promise.all([ofOther, newest])).toEqual([told, told]);
  expect(shown()).toEqual(["Backup0", "Backup2"]);

  const cleos = notify("cleo", "Soup");
  const bens = Array.from({ length: 11 }, (_, day) => notify("ben", `Day ${day}`));
  expect(await bens[0]).toEqual(untold);
  await openProgram("cleo");
  expect(await cleos).toEqual(told);

  const cutOff = notify("ben", "Late");
  service.abort();
  expect(await cutOff).not.toEqual(told);
  await openProgram("ben");
  expect(shown()).toEqual(["Backup0", "Backup2", "Soup"]);
});

// @vitest-environment happy-dom
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { testDevice } from "./testing.ts";

beforeEach(() => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
});

/** Fails for each space in `broken`, and notes which space is asked for. */
function joiningDevice() {
  const joined: string[] = [];
  const broken = new Set<string>();
  const device = testDevice((path) => {
    const spaceId = path.split("/")[2] ?? "";
    if (!path.endsWith("/register")) return {};
    joined.push(spaceId);
    return broken.has(spaceId) ? 500 : { id: "computer", machineToken: "machine" };
  });
  return { ...device, joined, broken };
}

test("of the spaces that are opened while one is joined, only the last follows", async () => {
  const { computer, joined } = joiningDevice();
  await Promise.all(["a", "b", "c"].map((id) => computer.registerDevice(id)));
  expect(joined).toEqual(["a", "c"]);
  expect(computer).toMatchObject({ currentComputerId: "computer", hasMachineToken: true });
});

test("a device tries again after a failure, and the heartbeat of the last space leaves that alone", async () => {
  const { computer, joined, broken, space } = joiningDevice();
  await computer.registerDevice("a");
  await vi.advanceTimersByTimeAsync(58_000);
  broken.add("b");
  space.currentSpaceId = "b";
  await computer.registerDevice("b");
  expect(computer.registration.lastError).toBe("http:500");

  await vi.advanceTimersByTimeAsync(2_500);
  expect(joined).toEqual(["a", "b", "a"]);
  broken.clear();
  await vi.advanceTimersByTimeAsync(2_500);
  expect(joined).toEqual(["a", "b", "a", "b"]);
  expect(computer.registration.lastError).toBeNull();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(joined.slice(4)).toEqual(["b"]);
});

test("a device is the same computer to all who work on it", async () => {
  const shown: unknown[] = [];
  const { computer, daemon } = testDevice((_path, { machineToken }) => {
    shown.push(machineToken);
    return { id: "computer", machineToken: "new" };
  });
  daemon.storedToken = "of another user";
  await computer.registerDevice("a");
  await computer.registerDevice("b");
  expect(shown).toEqual(["of another user", "new"]);
});

test("without an open space nothing is asked", async () => {
  const { computer, joined, broken, space } = joiningDevice();
  await computer.registerDevice("a");
  broken.add("a");
  await computer.registerDevice("a");
  Object.assign(space, { currentSpaceId: null });
  await vi.advanceTimersByTimeAsync(300_000);
  expect(joined).toEqual(["a", "a"]);
});

test("a device without a network waits for that", async () => {
  const { computer, joined, runtime } = joiningDevice();
  let onOnline = () => {};
  const isOnline = vi.spyOn(runtime.utils, "isOnline").mockReturnValue(false);
  runtime.addNetworkListener = (_, listener) => {
    onOnline = listener;
    return () => {};
  };
  await computer.registerDevice("a");
  await vi.advanceTimersByTimeAsync(60_000);
  expect([joined, computer.registration.lastError]).toEqual([[], "offline"]);
  isOnline.mockReturnValue(true);
  onOnline();
  await vi.advanceTimersByTimeAsync(0);
  expect(joined).toEqual(["a"]);
});

test("a daemon that has dropped its token gets the same one again", async () => {
  const { computer, daemon } = joiningDevice();
  await computer.loadComputerIdentity();
  await computer.registerDevice("a");
  const pushes = () => daemon.callsOf("computer.setServerCredentials").length;
  const before = pushes();
  daemon.said.send({ type: "credentials-cleared" });
  await vi.advanceTimersByTimeAsync(0);
  expect(pushes()).toBe(before + 1);
});

test("a device that was disconnected gives its daemon the same token once, though it registers each minute", async () => {
  const { computer, daemon } = testDevice(() => ({ id: "computer", isRemoved: true }));
  await computer.loadComputerIdentity();
  await computer.registerDevice("a");
  await vi.advanceTimersByTimeAsync(120_000);
  expect(daemon.callsOf("computer.setServerCredentials")).toHaveLength(1);
});

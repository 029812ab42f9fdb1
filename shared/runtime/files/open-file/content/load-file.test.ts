/*
 * Drives `FileContent` through loading and saving with a mocked runtime, to pin what the user is
 * left with when the computer or disk of a file does not answer. One helper opens a file whose
 * computer has an observable state that decides what `fetch` answers, so that a load can run from
 * a 503 through waking to a second reading. The other loads a file from a mounted folder of this
 * device, by way of `fs` and `deviceRpc`.
 */
import { observable, runInAction } from "mobx";
import { expect, test, vi } from "vitest";
import type { AppRuntime } from "../../../app-runtime.ts";
import type { ComputerDisplayState } from "../../../computers/computer-states.ts";
import { CallError } from "../../../ground/api/responses.ts";
import { replaceMembers, testRuntime } from "../../../testing.ts";
import { FileContent } from "../file-content.ts";

/** The file of a repository on a computer of the cloud that sleeps. */
function openSleepingFile(containerId = "site") {
  const computer = observable({ state: "stopped" as ComputerDisplayState });
  // Does nothing until `wakeIfAsleep` has run and put the real `resolve` here, so a test has to
  // see the waking begin before it calls this.
  let wakeUp = () => {};
  const wakeIfAsleep = vi.fn(async () => {
    runInAction(() => {
      computer.state = "waking";
    });
    await new Promise<void>((resolve) => {
      wakeUp = resolve;
    });
    runInAction(() => {
      computer.state = "online";
    });
  });
  const runtime = testRuntime({
    api: {
      fetch: async () => {
        if (computer.state === "online") return new Response("text");
        return Response.json({ error: "computer_offline" }, { status: 503 });
      },
    },
    computerSettings: {
      whenRead: async () => {},
      displayState: () => computer.state,
      canWake: (id) => id === "cloud",
      wakeIfAsleep,
    },
    drive: {
      cache: { file: { getCachedContent: async () => null, cacheTextContent: async () => {} } },
      data: {
        // "site" is checked out on the computer that can be woken, "laptop" is on one that can't,
        // and "files", used below, has no row, so its failure reads as one of the service.
        whenRead: async () => {},
        activeRawRows: [
          { id: "site", checkout_computer_id: "cloud" },
          { id: "laptop", computer_id: "device" },
        ],
        driveItemNameMap: new Map(),
      },
    } as object,
  });
  const config = { spaceId: "home", containerId, filePath: "a.txt" };
  const content = new FileContent(config, runtime);
  // Wrapped, since the variable gets another function once the waking begins; passed as it is, it
  // would stay the empty one.
  return { content, runtime, wakeIfAsleep, wakeUp: () => wakeUp() };
}

test("the computer of a file is woken for who opens it, and the file is read once it is up", async () => {
  const { content, runtime, wakeIfAsleep, wakeUp } = openSleepingFile();
  // Not awaited yet, as the load can't end before `wakeUp` is called.
  const loading = content.load(runtime);
  await vi.waitFor(() => expect(content.statusDetail).toBe("Waking computer..."), 5000);
  wakeUp();
  await loading;
  expect(content).toMatchObject({ loadState: "loaded", text: "text", statusDetail: undefined });
  expect(wakeIfAsleep).toHaveBeenCalledExactlyOnceWith("cloud");
});

test.each([
  ["site", "Waking it up"],
  ["laptop", "Try again when it is back"],
  ["files", "Couldn't reach storage"],
])("nothing is woken for a file that nobody has opened (%s)", async (containerId, reason) => {
  const { content, runtime, wakeIfAsleep } = openSleepingFile(containerId);
  vi.useFakeTimers();
  const loading = content.load(runtime, { isAwaited: false });
  // The tries come after waits of 0, 2 and 3 seconds, so 10 seconds of fake time see the last one
  // fail and the error set.
  await vi.advanceTimersByTimeAsync(10_000);
  vi.useRealTimers();
  await loading;
  expect(content.loadError).toContain(reason);
  expect(wakeIfAsleep).not.toHaveBeenCalled();
});

test("the computer of a file that can't be saved is woken for the next try", async () => {
  const { content, runtime, wakeIfAsleep, wakeUp } = openSleepingFile();
  content.setText("mine");
  expect(await content.save(runtime)).toBe(false);
  // The save has answered by now, though the computer is still waking: it does not wait for that.
  await vi.waitFor(() => expect(wakeIfAsleep).toHaveBeenCalledExactlyOnceWith("cloud"));
  wakeUp();
});

/** In a folder of this device. */
async function openLocalFile(fs: object, deviceRpc = vi.fn()) {
  const row = { type: "mount", mount_path: "/media/anna", computer_id: "here" };
  const runtime = replaceMembers(
    testRuntime({
      computer: { deviceComputerId: "here", deviceRpc, fs } as object,
      db: { getAll: async () => [row] },
    }),
    { isLocalMountAvailable: true },
  );
  const config = { spaceId: "home", containerId: "disk", filePath: "a.txt" };
  const content = new FileContent(config, runtime);
  await content.load(runtime);
  return content;
}

test.each([
  ["there", "loaded"],
  ["on a disk that is not plugged in", "error"],
])("a missing file is a new one only when its folder is there (%s)", async (place, loadState) => {
  // The file is refused alike in both cases; only the answer about its folder tells a new file
  // from a missing disk.
  const refuse = (code: string) => vi.fn().mockRejectedValue(new CallError(code));
  const fs = {
    readFile: refuse("file_not_found"),
    listDirectory: place === "there" ? vi.fn() : refuse("directory_not_found"),
  };
  expect((await openLocalFile(fs)).loadState).toBe(loadState);
});

test("what is edited in a folder of this device is written there, without the service", async () => {
  const write = vi.fn(async () => ({ success: true }));
  const content = await openLocalFile({ readFile: async () => new Blob(["one"]) }, write);
  expect(content.readOnly).toBe(false);
  content.setText("two");
  expect(await content.save(content.runtime as AppRuntime)).toBe(true);
  // The text is sent as base64, so "two" goes out as "dHdv".
  const file = { filePath: "/media/anna/a.txt", data: btoa("two") };
  expect(write).toHaveBeenCalledExactlyOnceWith("here", "fs.write", expect.objectContaining(file));
});

test("a file that is too large for the editor is not read for that", async () => {
  const arrayBuffer = vi.fn(async () => new ArrayBuffer(1));
  // The size alone has to settle it: 1.5e9 bytes are far above the 30,000,000 that a text may
  // take.
  const fs = { readFile: async () => ({ size: 1.5e9, arrayBuffer }) };
  expect((await openLocalFile(fs)).fileTier).toBe("huge");
  expect(arrayBuffer).not.toHaveBeenCalled();
});

test("a text stays on the screen when its computer has left the space", async () => {
  const readFile = vi.fn().mockResolvedValueOnce(new Blob(["one"]));
  // A 404 means that the file is gone only for one in a container. This one is named by its
  // computer, so the loaded text is kept.
  readFile.mockRejectedValue(new CallError("There is no such computer in this space.", 404));
  const runtime = testRuntime({ computer: { readFile } });
  const config = { spaceId: "home", computerId: "office", filePath: "/a.txt" };
  const content = new FileContent(config, runtime);
  await content.load(runtime);
  await content.load(runtime, { force: true });
  // Once for each load, since a 404 is not tried again.
  expect(readFile).toHaveBeenCalledTimes(2);
  expect(content).toMatchObject({ loadState: "loaded", text: "one" });
});

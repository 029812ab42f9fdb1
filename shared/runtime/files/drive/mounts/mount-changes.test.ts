/*
 * Runs MountChanges on a stubbed runtime to check which folders can be synced again, what is sent
 * or inserted, and that failures end in a toast, not a rejection. The spies last for a whole test,
 * so later steps count on the calls made before them.
 */
import { expect, test, vi } from "vitest";
import { testRuntime } from "../../../testing.ts";
import type { DriveItem } from "../drive-items.ts";
import { MountChanges } from "./mount-changes.ts";

test("a connected folder of this device, and no other, is looked through anew", async () => {
  const post = vi.fn(async () => Response.json({}));
  // Knows a single path, so "/gone" rejects with the very text that the toast must show.
  const listDirectory = async (path: string) => {
    if (path !== "/home/anna/notes") throw new Error("There is no such folder");
    return [{ name: "a.txt", isDir: false, size: 3 }];
  };
  const runtime = testRuntime({
    api: { rpc: { post } } as never,
    computer: { deviceComputerId: "here", fs: { listDirectory } as never },
    space: { currentSpaceId: "home" },
  });
  const error = vi.spyOn(runtime.toast, "error");
  const mounts = new MountChanges(runtime);
  const mount = { id: "m", type: "mount", mountPath: "/home/anna/notes" } as DriveItem;
  // Only the computer differs: "here" is this device, "there" is not.
  expect(["here", "there"].map((computerId) => mounts.canResync({ ...mount, computerId }))).toEqual(
    [true, false],
  );
  // This mount has no computerId, which doesn't matter: resync looks at the space, the path and
  // fs, and doesn't ask canResync.
  await mounts.resync(mount);
  const files = [{ path: "a.txt", isDir: false, size: 3 }];
  expect(post.mock.calls).toMatchObject([
    [expect.any(String), { param: { spaceId: "home", mountId: "m" }, json: { files } }],
  ]);
  await mounts.resync({ ...mount, mountPath: "/gone" });
  // Exactly once also proves that the first, successful resync showed no toast.
  expect(error).toHaveBeenCalledExactlyOnceWith("There is no such folder");
  // Replaces the answer for all later calls, so the listing works again below but the service
  // refuses it.
  post.mockResolvedValue(
    Response.json({ error: "This item is no longer there." }, { status: 404 }),
  );
  await mounts.resync(mount);
  expect(error).toHaveBeenLastCalledWith("This item is no longer there.");
});

test("a folder of this device is connected under a free name, and only where the device is a computer", async () => {
  const inserted: unknown[][] = [];
  // Both names are taken, so the first free number is 3.
  const taken = ["notes", "notes (2)"].map((path) => ({ id: path, path, deleted_at: null }));
  const computer = { getDeviceComputerId: vi.fn(async (): Promise<string | null> => "here") };
  const transaction = {
    getAll: async () => taken,
    execute: async (_sql: string, params: unknown[]) => void inserted.push(params),
  };
  const runtime = testRuntime({
    computer,
    db: {
      // Calls the writer directly with the stub; there is no real transaction and no rollback.
      writeTransaction: (write: (on: never) => unknown) => write(transaction as never),
    } as never,
    space: { currentSpaceId: "home" },
  });
  const error = vi.spyOn(runtime.toast, "error");
  const mounts = new MountChanges(runtime);
  await mounts.connect("/home/anna/notes");
  // Matches regardless of order and of further values, such as the random id.
  expect(inserted).toEqual([
    expect.arrayContaining(["notes (3)", "mount", "/home/anna/notes", "here"]),
  ]);
  // Without a computer the connection fails before it writes, so there is still one insert, and
  // now one toast.
  computer.getDeviceComputerId.mockResolvedValue(null);
  await mounts.connect("/home/anna/other");
  expect([inserted.length, error.mock.calls.length]).toEqual([1, 1]);
});

import { expect, test, vi } from "vitest";
import { type FakeStores, testRuntime } from "../../testing.ts";
import type { DeviceFileChange, DeviceFiles } from "./device-files.ts";
import type { FsChangeEvent } from "./fs-source.ts";
import { LocalFsSource } from "./local-fs-source.ts";

const times = { mtimeMs: 1, ctimeMs: 2.5 };
const file = (name: string) => ({ name, isDir: false, size: 1, ...times });

function openMount(ignored = "*.log\n!keep.log\n") {
  const tell: ((change: DeviceFileChange) => void)[] = [];
  const files = {
    listDirectory: vi.fn<DeviceFiles["listDirectory"]>(async () => [
      { name: "node_modules", isDir: true, size: 0, ...times },
      { name: "src", isDir: true, size: 0, ...times },
      ...["keep.log", "x.log"].map(file),
    ]),
    readFile: async (path: string) => {
      if (path !== "/home/ann/site/.gitignore") throw new Error("No such file");
      return new Blob([ignored]);
    },
    watch: vi.fn(async () => {}),
    unwatch: async () => {},
    onChanged: (listener: (change: DeviceFileChange) => void) => {
      tell.push(listener);
      return () => {};
    },
  } satisfies DeviceFiles;
  const rows = [{ id: "m", type: "mount", mount_path: "/home/ann/site" }, { id: "s" }];
  const stores = { computer: { fs: files }, drive: { data: { activeRawRows: rows } } };
  const source = new LocalFsSource(testRuntime(stores as unknown as FakeStores));
  return { source, files, tell: (change: DeviceFileChange) => tell[0]?.(change) };
}

test("lists all that lies there, in pages if the daemon has them", async () => {
  const { source, files } = openMount();
  expect(await source.listDirectory("m", "")).toEqual({
    entries: [
      { name: "node_modules", type: "dir", size: 0, modifiedAt: 2 },
      { name: "src", type: "dir", size: 0, modifiedAt: 2 },
      { name: "keep.log", type: "file", size: 1, modifiedAt: 2 },
      { name: "x.log", type: "file", size: 1, modifiedAt: 2 },
    ],
    hasMore: false,
    cursor: null,
    branch: "",
  });
  const page = { entries: [file("b.txt")], hasMore: true, cursor: "f:b.txt" };
  files.listDirectory.mockResolvedValueOnce(page);
  const next = await source.listDirectory("m", "src", { limit: 1, cursor: "f:a.txt" });
  expect(next).toMatchObject({ hasMore: true, cursor: "f:b.txt" });
  const options = { limit: 1, cursor: "f:a.txt" };
  expect(files.listDirectory).toHaveBeenLastCalledWith("/home/ann/site/src", options);
});

test("reads nothing beside the mounted folder", async () => {
  const { source } = openMount();
  await expect(source.readFile("m", "../.ssh/id")).rejects.toThrow("leads out of its folder");
  await expect(source.listDirectory("m", "src/../..")).rejects.toThrow("leads out of its folder");
  await expect(source.watchRoot("s")).rejects.toThrow("no mount_path for container s");
});

test("tells of changes in its root that are not ignored", async () => {
  const { source, tell } = openMount();
  const events: FsChangeEvent[] = [];
  const subscribe = () => source.subscribeEvents("m", (event) => events.push(event));
  expect(subscribe).toThrow("watchRoot must finish before subscribing to m");
  await source.watchRoot("m");
  subscribe();
  const change = { mountId: "m", type: "create" };
  tell({ ...change, dirPath: "/home/ann/site/a/b/c.txt" });
  tell({ ...change, dirPath: "/home/ann/site/c.txt", type: "rename" });
  tell({ ...change, dirPath: "/home/ann/site/a", parentDirPath: "/home/ann/site", type: "delete" });
  tell({ ...change, dirPath: "/home/ann/site/x.log" });
  tell({ ...change, dirPath: "/home/ann/site2/c.txt" });
  tell({ ...change, dirPath: "/home/ann/site/c.txt", mountId: "other" });
  expect(events).toEqual([
    { type: "create", path: "a/b/c.txt", parentDirPath: "a/b" },
    { type: "modify", path: "c.txt", parentDirPath: "" },
    { type: "delete", path: "a", parentDirPath: "" },
  ]);
});

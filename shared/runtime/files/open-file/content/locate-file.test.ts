import { expect, test } from "vitest";
import { replaceMembers, testRuntime } from "../../../testing.ts";
import { resolveFileLocation } from "./locate-file.ts";

test.each([
  ["here", "a.webm", "/home/anna/Plans"],
  ["another", "a.webm", undefined],
  ["here", "in/../../a.webm", undefined],
])("only here a folder has its files (%s, %s)", async (computer_id, filePath, mountPath) => {
  const row = { type: "mount", mount_path: "/home/anna/Plans", computer_id };
  let deviceComputerId: string | null = null;
  const computer = {
    get deviceComputerId() {
      return deviceComputerId;
    },
    // Right after a start nobody knows yet.
    loadComputerIdentity: async () => {
      deviceComputerId = "here";
    },
  };
  const db = { getAll: async () => [row] };
  const runtime = replaceMembers(testRuntime({ computer, db }), { isLocalMountAvailable: true });
  const target = { containerId: "plans", filePath };
  expect((await resolveFileLocation(runtime, target))?.mountPath).toBe(mountPath);
});

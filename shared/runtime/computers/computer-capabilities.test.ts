import { expect, test } from "vitest";
import {
  canCloneGit,
  hasDeviceMethod,
  noCapabilities,
  parseComputerCapabilities,
} from "./computer-capabilities.ts";
import { deriveComputerCapabilities } from "./derive-capabilities.ts";

const parse = (stored: object) => parseComputerCapabilities(JSON.stringify(stored));

test.each([undefined, null, "", "{", "null", "[]"])("%j is no record", (config) => {
  expect(parseComputerCapabilities(config)).toBeNull();
});

test.each([
  [{}, { ...noCapabilities, health: undefined }],
  [{ canRunProcesses: true }, { canHostRepos: true, canHostAppWorkspace: true }],
  [
    { canHostRepos: true, git: { clone: false } },
    { canHostRepos: false, git: { clone: false } },
  ],
  [
    { desktop: { view: { screenshot: true } } },
    { desktop: { ...noCapabilities.desktop, view: { screenshot: true, displays: false } } },
  ],
  [{ health: { status: "ill", reason: "low_disk", checkedAt: 1 } }, { health: undefined }],
  [{ health: { status: "unhealthy", reason: "low_disk" } }, { health: undefined }],
])("of %j is kept what holds", (stored, parsed) => {
  expect(parse(stored)).toMatchObject(parsed);
});

test("a method is there only where the computer names it", () => {
  const deviceMethods = { runtime: "daemon", methods: ["fs.read"] };
  const answers = [parse({ deviceMethods }), parse({ deviceMethods: {} }), null].map((record) =>
    hasDeviceMethod(record, "fs.read"),
  );
  expect(answers).toEqual([true, false, false]);
});

test("a telephone is watched and touched, and nothing is installed on it", () => {
  const works = { available: true };
  const report = { process: works, terminal: works, browser: works, fs: works, desktop: works };
  const phone = deriveComputerCapabilities("device", "ios", report);
  expect(phone).toMatchObject({
    canRunProcesses: true,
    canHostRepos: false,
    canHostAppWorkspace: false,
    terminals: { show: true, canCreate: false },
    browsers: { show: true, canConnect: false },
    desktop: { available: true, canEnable: false },
    liveSession: { view: true, pointer: false, sourceKind: "ios" },
    workspacePath: { show: false, canEdit: false },
  });
  const laptop = deriveComputerCapabilities("device", "linux", report);
  expect(canCloneGit(JSON.stringify(laptop))).toBe(true);
  expect(laptop.liveSession.sourceKind).toBe("desktop");
});

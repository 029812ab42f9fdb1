import { mkdtempSync, readdirSync, rmSync, statSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { deviceIdFile, getOrCreateStableDeviceId, readHardwareId } from "./device-id.ts";

function temporaryHome() {
  const home = mkdtempSync(join(tmpdir(), "device-"));
  onTestFinished(() => rmSync(home, { recursive: true }));
  return home;
}

test("the id is kept for its owner alone, and is the same again when its file has gone blank", () => {
  const home = temporaryHome();
  const machine = { home, platform: "linux", readFile: () => "abc\n" };
  expect(getOrCreateStableDeviceId(machine)).toBe("ba7816bf8f01cfea");
  expect(readdirSync(home)).toEqual([".device-id"]);
  expect(statSync(deviceIdFile(home)).mode & 0o777).toBe(0o600);

  writeFileSync(deviceIdFile(home), " \n");
  expect(getOrCreateStableDeviceId(machine)).toBe("ba7816bf8f01cfea");
  writeFileSync(deviceIdFile(home), "stored\n");
  expect(getOrCreateStableDeviceId(machine)).toBe("stored");
});

test("machines without a hardware id each get their own", () => {
  const ids = [1, 2].map(() =>
    getOrCreateStableDeviceId({ home: temporaryHome(), platform: "aix" }),
  );
  expect(ids[0]).toMatch(/^[\da-f]{16}$/);
  expect(ids[0]).not.toBe(ids[1]);
});

test.for([
  ["darwin", '  "IOPlatformSerial" = "x"\n  "IOPlatformUUID" = "AB-12"\n', "AB-12"],
  ["win32", "HKEY_LOCAL_MACHINE\r\n    MachineGuid    REG_SZ    ab-12 \r\n", "ab-12"],
  ["linux", "\n", null],
] as const)("reads the hardware id on %s", ([platform, answer, id]) => {
  expect(readHardwareId(platform, { readFile: () => answer, runCommand: () => answer })).toBe(id);
});

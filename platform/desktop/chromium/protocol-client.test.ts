import { chmodSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, expect, test, vi } from "vitest";
import { ProtocolClient } from "./protocol-client.ts";

const folder = mkdtempSync(join(tmpdir(), "protocol-"));

afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true });
});

test("claims a scheme, knows whose it is, and asks the slow system only where it must", async () => {
  const list = join(folder, "mimeapps.list");
  const log = join(folder, "asked");
  // Answers another program to each question.
  const script = `#!/bin/sh
echo "$1" >> "${log}"
[ "$1" = query ] && exec echo other.desktop
printf '[Default Applications]\\n%s=%s\\n[Added Associations]\\n' "$3" "$2" > "${list}"
`;
  writeFileSync(join(folder, "xdg-mime"), script);
  chmodSync(join(folder, "xdg-mime"), 0o755);
  vi.stubEnv("PATH", `${folder}:${process.env.PATH}`);
  const client = new ProtocolClient("Some Program", ["/bin/some", "a b$"], {
    data: folder,
    settings: folder,
  });

  expect(await client.isDefault("some-link")).toBe(false);
  expect(await client.makeDefault("some-link")).toBe(true);
  expect(await client.isDefault("some-link")).toBe(true);
  expect(readFileSync(log, "utf8")).toBe("default\n");
  const entry = readFileSync(join(folder, "applications/some-program.desktop"), "utf8");
  expect(entry).toContain('Exec=/bin/some "a b\\$" %u\n');

  writeFileSync(list, "[Default Applications]\nx-scheme-handler/some-link=rival.desktop;\n");
  expect(await client.isDefault("some-link")).toBe(false);
  expect(readFileSync(log, "utf8")).toBe("default\n");
  writeFileSync(list, "[Added Associations]\nx-scheme-handler/some-link=some-program.desktop;\n");
  expect(await client.isDefault("some-link")).toBe(false);
  expect(readFileSync(log, "utf8")).toBe("default\nquery\n");
});

/*
 * Lets `ProtocolClient` claim schemes in a temporary folder, with a script in place of `xdg-mime`.
 * The folder is at once the user's data, the user's settings and the system's data, so what the
 * script and the test write there is what `findDefault` reads. First the program's own entry is
 * followed through several claims, then the order in which the lists count.
 */
import { chmodSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, expect, test, vi } from "vitest";
import { ProtocolClient } from "./protocol-client.ts";

const folder = mkdtempSync(join(tmpdir(), "protocol-"));

/**
 * `findDefault` reads these from the last to the first, so each file written later outranks those
 * before it.
 */
const lists = [
  ["applications/mimeinfo.cache", "MIME Cache"],
  ["applications/mimeapps.list", "Default Applications"],
  ["mimeapps.list", "Default Applications"],
  ["other-mimeapps.list", "Default Applications"],
] as const;

afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true });
});

test("claims a scheme, and finds whose it is where desktops look, without the slow system", async () => {
  const list = join(folder, "mimeapps.list");
  // It has no answer to a question.
  const script = `#!/bin/sh
[ "$1" = default ] && printf '[Default Applications]\\n%s=%s\\n[Added Associations]\\n' "$3" "$2" > "${list}"
`;
  writeFileSync(join(folder, "xdg-mime"), script);
  chmodSync(join(folder, "xdg-mime"), 0o755);
  vi.stubEnv("PATH", `${folder}:${process.env.PATH}`);
  vi.stubEnv("XDG_CONFIG_DIRS", "");
  vi.stubEnv("XDG_DATA_DIRS", folder);
  vi.stubEnv("XDG_CURRENT_DESKTOP", "Some:Other");
  const places = { data: folder, settings: folder };
  // The space and the dollar sign make `quote` wrap the second part and escape the dollar.
  const client = new ProtocolClient("Some Program", ["/bin/some", "a b$"], "/some.png", places);

  expect(await client.isDefault("some-link")).toBe(false);
  expect(await client.makeDefault("some-link")).toBe(true);
  expect(await client.isDefault("some-link")).toBe(true);
  const entry = () => readFileSync(join(folder, "applications/some-program.desktop"), "utf8");
  expect(entry()).toContain('Icon=/some.png\nExec=/bin/some "a b\\$" %u\n');
  // The script rewrites the list with one line, so `some-link` is no longer chosen there. The
  // entry still names it: `writeEntry` adds each new type to those it finds in `MimeType`.
  expect(await client.makeDefault("http")).toBe(true);
  const moved = new ProtocolClient("Some Program", ["/bin/moved"], "/some.png", places);
  expect(await moved.makeDefault("some-link")).toBe(true);
  expect(entry()).toContain(
    "Exec=/bin/moved %u\nMimeType=x-scheme-handler/some-link;x-scheme-handler/http;",
  );
  const trial = ["env", "ELECTRON_USER_DATA_DIR=/trial", "/bin/moved"];
  // The scheme is already this program's, and the entry lacks the trial's folder, so `makeDefault`
  // returns true before it writes anything.
  const tried = new ProtocolClient("Some Program", trial, "/some.png", places);
  expect(await tried.makeDefault("some-link")).toBe(true);
  expect(entry()).toContain("Exec=/bin/moved %u\n");

  // From the one that counts least to the one that goes before all others.
  writeFileSync(list, "[Added Associations]\nx-scheme-handler/some-link=some-program.desktop;\n");
  // An added association is no choice, and `findDefault` skips that section.
  const owners = [await client.nameOf("some-link")];
  for (const [index, [name, section]] of lists.entries()) {
    writeFileSync(join(folder, "applications", `${index}.desktop`), `Name=Program ${index}\n`);
    // Only the file before the first semicolon counts, so `x` is ignored.
    writeFileSync(
      join(folder, name),
      `[${section}]\nx-scheme-handler/some-link=${index}.desktop;x\n`,
    );
    owners.push(await client.nameOf("some-link"));
  }
  expect(owners).toEqual(["", "Program 0", "Program 1", "Program 2", "Program 3"]);
  expect(await client.isDefault("some-link")).toBe(false);
});

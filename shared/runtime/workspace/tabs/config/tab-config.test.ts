/*
 * Tests what becomes of a request to open a tab: which fields survive, which message a bad one
 * gets, and whether an open tab already shows what is asked for.
 */
import { expect, test } from "vitest";
import type { TabConfig } from "../../../../types/tab-config.ts";
import { fileTabOpenError, parseTabOpenInput } from "./tab-config-schemas.ts";
import { tabConfigsEqual } from "./tab-identity.ts";

const file = { type: "file", spaceId: "s", filePath: "a.md" } as const;
const terminal = { type: "terminal", sessionId: "x", computerId: "m", computerLabel: "M" } as const;
const desktop = { type: "desktop", computerId: "m", computerLabel: "M" } as const;
const location = { type: "container", spaceId: "s", containerId: "c", path: "a.md" } as const;

// The saved text, the extra field within the location and the open mode all go, the last because
// only a stored configuration may have it. A file without text gets an empty one.
test.each([
  [
    { type: "new", prefillMessage: "hi" },
    { type: "new", input: { text: "hi" } },
  ],
  [
    { ...file, savedText: "old", location: { ...location, more: 1 } },
    { ...file, text: "", location },
  ],
  [{ ...terminal, openMode: "attach" }, terminal],
])("takes of %j only what its type names", (input, config) => {
  // Strict equality also tells a missing field from one set to undefined, so optional fields that
  // were not given must be left out.
  expect(parseTabOpenInput(input)).toStrictEqual(config);
});

// "constructor" is a name that plain objects inherit; it must not pass for a type.
test.each([
  [null, "Tab open input must be an object"],
  [{ type: "" }, 'Tab open input requires a "type" field'],
  [{ type: "constructor" }, "Unknown tab type: constructor"],
  [{ ...file, spaceId: "" }, '"spaceId" must be a non-empty string'],
  [{ ...file, location: { ...location, path: 1 } }, '"location.path" must be'],
  [{ ...desktop, focusTarget: { type: "window" } }, '"focusTarget.type" must be one of'],
])("refuses %j", (input, message) => {
  // A string here needs to be only a part of the message, so some cases give just its beginning.
  expect(() => parseTabOpenInput(input)).toThrow(message);
});

test("a file that the agent asks for needs a path and a place", () => {
  expect(fileTabOpenError({ ...file, filePath: " " })).toMatch(/^filePath is required/);
  expect(fileTabOpenError(file)).toMatch(/^file tab open requires containerId/);
  // A drive item alone is place enough, without a container or computer.
  expect(fileTabOpenError({ ...file, driveItemId: "d" })).toBeNull();
});

// The order of the pair matters: an open desktop with a session answers a request that names none,
// but not the reverse. A container counts the same whether it stands in the location or beside it.
test.each<[TabConfig, TabConfig, boolean]>([
  [{ type: "new" }, { type: "new" }, false],
  [{ type: "vault" }, { type: "vault" }, true],
  [{ type: "browser", url: "https://a.test" }, { type: "browser", url: "https://a.test" }, false],
  [{ ...desktop, sessionId: "x" }, desktop, true],
  [desktop, { ...desktop, sessionId: "x" }, false],
  [{ ...file, location }, { ...file, containerId: "c" }, true],
  [{ ...file, location }, file, false],
  [{ ...file, containerId: "c" }, file, true],
  [{ ...file, containerId: "c" }, { ...file, containerId: "d" }, false],
  [file, { ...file, spaceId: "other" }, false],
])("a tab of %j shows %j: %s", (open, requested, isEqual) => {
  expect(tabConfigsEqual(open, requested)).toBe(isEqual);
});

/*
 * Checks what is read from the variables, the build's values and the arguments of a launch. The
 * helper read() supplies an unpackaged launch on Linux, so each case names only what it is about.
 */
import { expect, test } from "vitest";
import { findLaunchUrl, type Launch, readEnvironment, type Variables } from "./environment.ts";

const read = (variables: Variables, launch: Partial<Launch> = {}) =>
  readEnvironment({ isPackaged: false, argv: [], platform: "linux", variables, ...launch });

test("the build fills only the blanks of the environment", () => {
  // Held in a constant because reading writes into this very object, which is then compared.
  const variables = { TOVANE_ENV: "", GIVEN: "at launch" };
  read(variables, { buildEnv: { TOVANE_ENV: "dev", GIVEN: "built", COUNT: 3, NONE: null } });
  // COUNT arrives as text, and NONE is left out because its value is null.
  expect(variables).toEqual({ TOVANE_ENV: "dev", GIVEN: "at launch", COUNT: "3" });
  // With no name given, a packaged program falls back to "prod" and an unpackaged one throws.
  expect(read({}, { isPackaged: true }).tovaneEnv).toBe("prod");
  expect(() => read({ TOVANE_ENV: "" })).toThrow("TOVANE_ENV is required");
});

// A port named outright needs no TOVANE_ENABLE_REMOTE_DEBUG. Where both debug names are given,
// ELECTRON_DEBUG_NAME wins.
test.for<[Variables, object]>([
  [{ TOVANE_ENV: "prod" }, { appName: "Tovane", protocolScheme: "tovane", debugPort: null }],
  [{ TOVANE_ENV: "prod", TOVANE_ENABLE_REMOTE_DEBUG: "1" }, { debugPort: "9224" }],
  [{ TOVANE_ENV: "prod", ELECTRON_DEBUG_PORT: "9333" }, { debugPort: "9333" }],
  [{ TOVANE_ENV: "local" }, { protocolScheme: "tovane-local", debugPort: null }],
  [{ TOVANE_ENV: "local", TOVANE_ENABLE_REMOTE_DEBUG: "1" }, { debugPort: "9222" }],
  [{ TOVANE_ENV: "dev", TOVANE_E2E: "1" }, { appName: "Tovane (Dev) [E2E]" }],
  [
    { TOVANE_ENV: "dev", ELECTRON_DEBUG_NAME: "qa", TOVANE_DEBUG_NAME: "other" },
    { appName: "Tovane (Dev) [qa]" },
  ],
  [
    { TOVANE_ENV: "dev", TOVANE_DEBUG_NAME: "other", TOVANE_IDLE_TIMEOUT: "500" },
    { debugAppInstanceName: "other", idleTimeoutMs: 500 },
  ],
])("reads %j", ([variables, expected]) => {
  expect(read(variables)).toMatchObject(expected);
});

test("the first link among the arguments counts, else the first other address", () => {
  // Two near misses stand before the link: "tovane:thread/1" lacks the slashes, and "tovane.dev"
  // has a dot where only a hyphen may follow. Capitals in the scheme don't matter.
  const argv = [
    "--flag",
    "C:\\a.txt",
    "mailto:a@b.example",
    "tovane:thread/1",
    "tovane.dev://x",
    "Tovane-Dev://thread/1",
    "https://a",
  ];
  expect(findLaunchUrl(argv)).toBe("Tovane-Dev://thread/1");
  expect(findLaunchUrl(argv.slice(0, 3))).toBe("mailto:a@b.example");
});

import { execFileSync } from "node:child_process";
import { browserNames, findProgram } from "#shared/device/chromium/find-program.ts";

/** The shell draws the same pages and opens them four times as fast. The last one is the user's own on macOS. */
const names = [
  "chromium-headless-shell",
  ...browserNames,
  "/Applications/Google Chrome.app/Contents/MacOS/Google Chrome",
];

/** Profiles of tests live for seconds, in which code that is compiled for speed does not pay. */
export const quickScripts = "--js-flags=--liftoff-only --no-maglev --no-turbofan";

/**
 * Code that is still there from an earlier page would be compiled beside it all the same while it arrives. The other
 * names are those that Playwright leaves out; of two such flags, the last holds.
 */
const withoutFeatures = `--disable-features=${[
  "ScriptStreaming",
  "AvoidCorsURLLoaderRestartOnRedirect",
  "AvoidUnnecessaryBeforeUnloadCheckSync",
  "HttpsUpgrades",
  "PaintHolding",
  "SuppressFullscreenFromUnfocusedView",
  "ThirdPartyStoragePartitioning",
]}`;

/** A microphone that beeps. */
export const beeps = "--use-fake-device-for-media-stream";

/** Flags by which pages get it without being asked. */
export const fakeMicrophone = [beeps, "--use-fake-ui-for-media-stream"];

/** The browser of the tests: `CHROMIUM_PATH`, else the first one that is installed. */
export function findChromium(): string | undefined {
  return process.env.CHROMIUM_PATH || names.map(findProgram).find(Boolean);
}

/** How the browser of a journey starts. */
export const journeyBrowser = () => ({
  executablePath: findChromium(),
  args: [quickScripts, ...fakeMicrophone, withoutFeatures],
  ignoreDefaultArgs: ["--hide-scrollbars"],
});

/**
 * Installs Debian's Chromium where the tests may do that; throws what to do elsewhere. The shell
 * alone is not enough: the desktop program stands on the whole browser.
 */
export function ensureChromium() {
  if (process.env.CHROMIUM_PATH || names.slice(1).some(findProgram)) return;
  installPackages(
    ["chromium", "chromium-headless-shell"],
    "The tests need Chromium: install it, or set CHROMIUM_PATH to its program.",
  );
}

/** For programs that have the name of their package, letter case aside. */
export function ensurePrograms(names: string[]) {
  const missing = names.filter((name) => !findProgram(name));
  if (!missing.length) return;
  const packages = missing.map((name) => name.toLowerCase());
  installPackages(packages, `These tests need ${packages.join(", ")}: install what is missing.`);
}

function installPackages(packages: string[], otherwise: string) {
  if (process.getuid?.() !== 0) throw new Error(otherwise);
  console.log(`Installing ${packages.join(", ")} for the tests …`);
  execFileSync("apt-get", ["update", "-qq"]);
  execFileSync("apt-get", ["install", "-y", "-qq", ...packages], { stdio: "ignore" });
}

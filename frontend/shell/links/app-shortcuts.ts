/*
 * Answers requests to create, remove and look up small macOS application bundles that open an
 * app's link. Nothing is remembered in memory: the bundle's path follows from the cleaned app
 * name, and its Info.plist tells whose it is. Creating and removing both check that identifier
 * before they change anything on disk.
 */
import { existsSync } from "node:fs";
import { copyFile, mkdir, readFile, rm, utimes, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { recordOf, textOf } from "#shared/json.ts";
import { toError } from "#shared/to-error.ts";
import type { Shell } from "../shell.ts";

/** By this a bundle is known as a shortcut, and not as a program of the same name. */
const bundleIdPrefix = "com.tovane.shortcut.";
/**
 * Has to agree with the prefix above, or the program's own bundles would be refused as foreign.
 * The whitespace part spans the line break and indent that infoPlist puts between key and value.
 */
const ownIdentifier = /<key>CFBundleIdentifier<\/key>\s*<string>com\.tovane\.shortcut\./;

type Outcome = { success: true; path?: string } | { success: false; error: string };

type ShortcutShell = Pick<Shell, "host" | "environment">;

/** On macOS an app of ours can lie beside the user's programs: a small bundle there opens its link. */
export function registerShortcutIpc(shell: Shell) {
  const onMac = async (run: () => Promise<Outcome>): Promise<Outcome> => {
    if (shell.environment.platform !== "darwin")
      return { success: false, error: "Shortcuts are macOS-only for now" };
    // A rejection becomes an outcome, so the messages thrown while a bundle is made reach the
    // caller as its error text.
    return run().catch((error) => ({ success: false, error: toError(error).message }));
  };
  shell.calls.handle("shortcuts:create", (_, request) =>
    onMac(() => createAppBundle(shell, recordOf(request))),
  );
  shell.calls.handle("shortcuts:remove", (_, request) =>
    onMac(() => removeAppBundle(shell, nameOf(request))),
  );
  shell.calls.handle("shortcuts:exists", (_, request) => ({
    exists: existsSync(bundlePath(shell, nameOf(request))),
  }));
}

async function createAppBundle(
  shell: ShortcutShell,
  request: Record<string, unknown>,
): Promise<Outcome> {
  const name = nameOf(request);
  const appId = textOf(request.appId);
  if (!appId) throw new Error("A shortcut needs an app id.");
  const bundle = bundlePath(shell, name);
  // Comes before the first write, so that a refused bundle keeps its contents.
  await refuseForeignBundle(bundle);
  const contents = join(bundle, "Contents");
  // The recursive option also makes the Applications folder and the bundle itself, and accepts
  // folders left from an earlier creation.
  for (const folder of ["MacOS", "Resources"])
    await mkdir(join(contents, folder), { recursive: true });
  await writeFile(join(contents, "Info.plist"), infoPlist(name, appId));
  // The encoding also covers double quotes, dollar signs, backticks and backslashes, which bash
  // would interpret inside the quoted argument below. An id of a"b ends up as a%22b.
  const link = `${shell.environment.protocolScheme}://app/${encodeURIComponent(appId)}`;
  await writeFile(join(contents, "MacOS/launcher"), `#!/bin/bash\nopen "${link}"\n`, {
    mode: 0o755,
  });
  await copyIcon(shell, textOf(request.iconPath), join(contents, "Resources/icon.icns"));
  // By this Spotlight finds the bundle at once.
  const now = new Date();
  // Not awaited, and a failure is ignored: the bundle is complete by now.
  utimes(bundle, now, now).catch(() => {});
  return { success: true, path: bundle };
}

async function removeAppBundle(shell: ShortcutShell, name: string): Promise<Outcome> {
  const bundle = bundlePath(shell, name);
  await refuseForeignBundle(bundle);
  await rm(bundle, { recursive: true, force: true });
  return { success: true };
}

function nameOf(request: unknown): string {
  // Trimming comes last, so a name of nothing but spaces ends up empty and is rejected below.
  // These characters are replaced because the name becomes a single folder name in bundlePath.
  const name = textOf(recordOf(request).appName)
    ?.replace(/[/\\:*?"<>|]/g, "-")
    .trim();
  if (!name) throw new Error("A shortcut needs the app's name.");
  return name;
}

function bundlePath({ host }: ShortcutShell, name: string): string {
  return join(host.app.getPath("home"), "Applications", `${name}.app`);
}

async function refuseForeignBundle(bundle: string) {
  if (!existsSync(bundle)) return;
  // A bundle whose Info.plist is missing or unreadable does not match either, and so counts as
  // foreign.
  const info = await readFile(join(bundle, "Contents/Info.plist"), "utf8").catch(() => "");
  if (ownIdentifier.test(info)) return;
  throw new Error("Another program has this name.");
}

async function copyIcon({ host }: ShortcutShell, wanted: string | undefined, path: string) {
  const { isPackaged, resourcesPath } = host.app;
  const ours = join(resourcesPath, isPackaged ? "icon.icns" : "public/icon.icns");
  // The requested icon wins if it exists, then the program's own. With neither, the bundle is made
  // without an icon.
  const icon = [wanted, ours].find((file) => file && existsSync(file));
  if (icon) await copyFile(icon, path);
}

/**
 * Only the identifier uses the shortened app id; the launcher's link carries all of it. Values in
 * the entries are finished XML, so new text has to go through the helper that escapes it.
 */
function infoPlist(name: string, appId: string): string {
  const text = (value: string) => `<string>${escapeXml(value)}</string>`;
  const entries = {
    CFBundleName: text(name),
    CFBundleDisplayName: text(name),
    CFBundleIdentifier: text(bundleIdPrefix + appId.slice(0, 40)),
    CFBundleVersion: text("1.0"),
    CFBundlePackageType: text("APPL"),
    CFBundleExecutable: text("launcher"),
    CFBundleIconFile: text("icon"),
    // It has no icon in the dock of its own.
    LSUIElement: "<true/>",
  };
  return [
    '<?xml version="1.0" encoding="UTF-8"?>',
    '<!DOCTYPE plist PUBLIC "-//Apple//DTD PLIST 1.0//EN" "http://www.apple.com/DTDs/PropertyList-1.0.dtd">',
    '<plist version="1.0">',
    "<dict>",
    ...Object.entries(entries).flatMap(([key, value]) => [`  <key>${key}</key>`, `  ${value}`]),
    "</dict>",
    "</plist>",
  ].join("\n");
}

/**
 * The ampersand has to be first, or the ones that the later replacements bring in would be escaped
 * again, and < would become &amp;lt;.
 */
function escapeXml(text: string): string {
  return text.replaceAll("&", "&amp;").replaceAll("<", "&lt;").replaceAll(">", "&gt;");
}

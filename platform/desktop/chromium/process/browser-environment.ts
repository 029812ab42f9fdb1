import { mkdirSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";

/** By these programs Chromium would put the host page into the desktop's menu, which takes seconds. */
const menuPrograms = ["xdg-desktop-menu", "xdg-icon-resource"];

/** What Chromium finds around it, made in a folder that is written anew with each start. */
export function browserEnvironment(userData: string): Record<string, string> {
  const folder = join(userData, "Surroundings");
  rmSync(folder, { recursive: true, force: true });

  const programs = join(folder, "bin");
  mkdirSync(programs, { recursive: true });
  for (const name of menuPrograms) symlinkSync("/bin/true", join(programs, name));

  // Chromium draws the buttons of a title bar even in windows without one, unless the toolkit's
  // settings have none.
  const settings = join(folder, "gtk-3.0");
  mkdirSync(settings);
  writeFileSync(join(settings, "settings.ini"), "[Settings]\ngtk-decoration-layout=:\n");

  return {
    PATH: `${programs}:${process.env.PATH}`,
    XDG_CONFIG_DIRS: `${folder}:${process.env.XDG_CONFIG_DIRS || "/etc/xdg"}`,
  };
}

export function findDisplay(): string {
  if (process.env.DISPLAY) return process.env.DISPLAY;
  if (process.env.WAYLAND_DISPLAY)
    throw new Error("This Wayland session has no X server: install the package xwayland.");
  throw new Error("A display is missing: set DISPLAY to that of an X server, such as Xvfb.");
}

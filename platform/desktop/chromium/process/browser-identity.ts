import { platform } from "node:process";
import type { DevToolsSession } from "#shared/device/chromium/devtools.ts";

const platforms: Partial<Record<NodeJS.Platform, string>> = { darwin: "macOS", win32: "Windows" };

/**
 * Some sites let nobody sign in who comes by anything but a browser that they know. Chromium itself would name the
 * kind of frame that shows the page.
 */
export async function presentAsChrome(session: DevToolsSession, version: string, agent: string) {
  const brandsOf = (own: string, other: string) => [
    { brand: "Google Chrome", version: own },
    { brand: "Chromium", version: own },
    { brand: "Not:A-Brand", version: other },
  ];
  await session.send("Emulation.setUserAgentOverride", {
    userAgent: agent,
    userAgentMetadata: {
      brands: brandsOf(version.replace(/\..*/, ""), "8"),
      fullVersionList: brandsOf(version, "8.0.0.0"),
      platform: platforms[platform] ?? "Linux",
      platformVersion: "",
      architecture: process.arch.startsWith("arm") ? "arm" : "x86",
      bitness: "64",
      model: "",
      mobile: false,
    },
  });
}

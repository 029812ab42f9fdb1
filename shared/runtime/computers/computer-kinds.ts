import { ownValue } from "../../json.ts";

type Maybe = string | null | undefined;

export const computerKinds = {
  "vorn-sandbox": { label: "Cloud computer", icon: "desktop" },
  "kernel-computer": { label: "Browser computer", icon: "globe" },
};

export const computerPlatforms = {
  linux: { label: "Linux", icon: "linux-logo" },
  darwin: { label: "macOS", icon: "apple-logo" },
  win32: { label: "Windows", icon: "windows-logo" },
  ios: { label: "iOS", icon: "device-mobile" },
  android: { label: "Android", icon: "device-mobile" },
};

/** What stands under a computer's name. A device is told by its platform. */
export function computerTypeLabel(kind: Maybe, platform: Maybe): string {
  const [table, key] = kind === "device" ? [computerPlatforms, platform] : [computerKinds, kind];
  return (
    ownValue<Record<string, { label: string }>>(table, key ?? "")?.label ?? (key || "Computer")
  );
}

export function computerIconName(kind: Maybe, platform: Maybe): string {
  return (
    (ownValue(computerKinds, kind ?? "") ?? ownValue(computerPlatforms, platform ?? ""))?.icon ??
    "desktop"
  );
}

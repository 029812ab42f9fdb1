import { msg, t } from "@lingui/core/macro";
import { ownValue } from "../../json.ts";
import { translate } from "../../locale/i18n.ts";

type Maybe = string | null | undefined;

const computerKinds = {
  "vorn-sandbox": { label: msg`Cloud computer`, icon: "desktop" },
  "kernel-computer": { label: msg`Browser computer`, icon: "globe" },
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
  if (kind === "device") {
    return ownValue(computerPlatforms, platform ?? "")?.label ?? (platform || t`Computer`);
  }
  const known = ownValue(computerKinds, kind ?? "");
  return known ? translate(known.label) : kind || t`Computer`;
}

export function computerIconName(kind: Maybe, platform: Maybe): string {
  return (
    (ownValue(computerKinds, kind ?? "") ?? ownValue(computerPlatforms, platform ?? ""))?.icon ??
    "desktop"
  );
}

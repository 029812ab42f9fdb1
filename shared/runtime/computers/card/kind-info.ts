/*
 * Words for what a computer is, what system it has and how long ago it was added, chosen by its
 * kind and platform.
 */
import { t } from "@lingui/core/macro";
import { ownValue } from "../../../json.ts";
import { formatRelativeAge } from "../../../locale/relative-age.ts";
import { computerPlatforms } from "../computer-kinds.ts";

type Maybe = string | null | undefined;

export function computerKindDescription(kind: Maybe): string {
  if (kind === "vorn-sandbox") return t`Your AI's cloud computer`;
  return kind === "device" ? t`Device running Tovane` : "";
}

/** Says of a computer what it is, and since when the space has it. */
export function computerAddedSubtitle(kind: Maybe, platform: Maybe, addedAt: number): string {
  const age = formatRelativeAge(addedAt);
  const system = platformLabel(platform);
  if (kind === "device") return t`${system} · Added ${age}`;
  // A kind not known here is shown as its raw text, and a null or empty one as "Computer".
  const kindLabel = kind === "vorn-sandbox" ? t`Cloud computer` : kind || t`Computer`;
  return t`${kindLabel} · ${system} · Added ${age}`;
}

export function platformLabel(platform: Maybe): string {
  // A platform without an entry keeps its own text.
  return ownValue(computerPlatforms, platform ?? "")?.label ?? (platform || t`Unknown`);
}

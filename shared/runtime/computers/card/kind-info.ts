import { t } from "@lingui/core/macro";
import { ownValue } from "../../../json.ts";
import { formatRelativeAge } from "../../../locale/relative-age.ts";
import { computerKinds, computerPlatforms } from "../computer-kinds.ts";

type Maybe = string | null | undefined;

/** The kinds of computers. `aiNarrative` tells an agent what each is for. */
export const computerKindInfo = {
  "vorn-sandbox": {
    ...computerKinds["vorn-sandbox"],
    defaultName: "Cloud computer",
    description: "Your AI's cloud computer",
    aiNarrative:
      "A persistent Linux machine that the service manages, with a shell, terminals, files and a browser. Prefer it for coding, scripts, builds and the development of apps. Its browser is for pages on the machine itself: previews of apps, localhost, a site that is inspected while coding there. Never use it for the user's logins, mail, payments or ordinary sites; automation of many pages belongs on a browser computer. A space has at most one.",
  },
  "kernel-computer": {
    ...computerKinds["kernel-computer"],
    defaultName: "Browser computer",
    description: "Remote mini-computer for browser automation.",
    aiNarrative:
      "The agent's own remote browser, and the first choice for any task on the web: browsing, research, forms, automation, and signing in with what the user provides. Its profile persists, so logins are kept there, and the agent stays off the user's own tabs. It has no shell and no files. A space has at most one.",
  },
  device: {
    label: "Device",
    icon: "desktop",
    defaultName: "Device",
    description: "Device running Tovane",
    aiNarrative:
      "A user's own computer that runs the desktop app. Its browser, built in or a connected Chrome or Brave, holds the user's logins, cookies and open tabs. Fall back on it for a site where the user is signed in there, or where a person is needed: for a verification challenge, a card or a second factor. It also offers its desktop and terminals. An agent cannot create one; it is there once a user has installed the desktop app.",
  },
};

export function computerKindDescription(kind: Maybe): string {
  if (kind === "vorn-sandbox") return t`Your AI's cloud computer`;
  return kind === "device" ? t`Device running Tovane` : "";
}

/** Says of a computer what it is, and since when the space has it. */
export function computerAddedSubtitle(kind: Maybe, platform: Maybe, addedAt: number): string {
  const age = formatRelativeAge(addedAt);
  const system = platformLabel(platform);
  if (kind === "device") return t`${system} · Added ${age}`;
  const kindLabel = kind === "vorn-sandbox" ? t`Cloud computer` : kind || t`Computer`;
  return t`${kindLabel} · ${system} · Added ${age}`;
}

export function platformLabel(platform: Maybe): string {
  return ownValue(computerPlatforms, platform ?? "")?.label ?? (platform || t`Unknown`);
}

import { msg } from "@lingui/core/macro";
import { translate } from "../../../locale/i18n.ts";

const genericKinds = [
  msg`App`,
  msg`File`,
  msg`Folder`,
  msg`Repository`,
  msg`Storage`,
  msg`Thread`,
  msg`Tab`,
  msg`Browser tab`,
  msg`Terminal`,
  msg`Automation`,
  msg`Secret`,
  msg`Secret collection`,
  msg`Skill`,
  msg`Apps`,
  msg`Files`,
  msg`Threads`,
  msg`Tabs`,
  msg`Browser`,
  msg`Skills`,
  msg`Automations`,
  msg`Secrets`,
];

/** Whether a text only says what kind of thing an item is. */
export function isGenericKindLabel(text: string): boolean {
  return genericKinds.some((kind) => translate(kind) === text);
}

/** The second line of a linked or listed item: only what the first does not say already. */
export function itemSubtitle(item: {
  type: string;
  label: string;
  subtitle?: string | null;
}): string | null {
  if (item.type === "tab") return translate(msg`Tab`);
  const label = item.label.trim();
  const subtitle = item.subtitle?.trim();
  if (!subtitle || subtitle === label || isGenericKindLabel(subtitle)) return null;
  const rest = subtitle
    .split(" · ")
    .filter((part) => part !== label && siteName(part) !== label)
    .join(" · ");
  return rest && !isGenericKindLabel(rest) ? rest : null;
}

function siteName(text: string): string | null {
  if (!/^https?:/.test(text) || !URL.canParse(text)) return null;
  return new URL(text).hostname.replace(/^www\./, "");
}

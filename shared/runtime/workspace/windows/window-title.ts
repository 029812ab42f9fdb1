export const APP_TITLE = "Tovane";

interface TitleParts {
  /** What the account gate asks for, while it shows. */
  accountLabel?: string | null;
  spaceName?: string | null;
  tabTitle?: string | null;
  hasActiveSession: boolean;
}

export function formatWindowTitle(parts: TitleParts): string | null {
  const place = [parts.tabTitle?.trim(), parts.spaceName?.trim()].filter(Boolean).join(" - ");
  const subject = parts.accountLabel?.trim() || place;
  if (subject) return `${subject} | ${APP_TITLE}`;
  return parts.hasActiveSession ? APP_TITLE : null;
}

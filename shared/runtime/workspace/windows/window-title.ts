export const appTitle = "Tovane";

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
  if (subject) return `${subject} | ${appTitle}`;
  return parts.hasActiveSession ? appTitle : null;
}

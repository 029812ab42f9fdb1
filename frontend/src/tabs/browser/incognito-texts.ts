/*
 * Supplies the wording for the explanation of private browsing. The messages are looked up inside
 * the function and not when the module loads, so each call returns them in the language active at
 * that moment. Two of them carry bold markup within the translated string.
 */
import { t } from "@lingui/core/macro";
import type { IncognitoTexts } from "../../overlay/browser/incognito-info.tsx";

/** What an incognito tab keeps, and from whom. */
export function incognitoInfoTexts(): IncognitoTexts {
  return {
    title: t`You're browsing privately`,
    description: t`This tab uses an isolated session that's wiped when it closes. Other apps and Tovane AI can't see what you do here.`,
    notSavedLabel: t`Not saved`,
    notSavedItems: [t`Browsing history`, t`Cookies and site data`, t`Form and search entries`],
    teammates: t`<b>Teammates in this Space:</b> can't see anything. The tab is never written to your Space — no row, no URL, no title, no history. Tovane AI can't see it either. Everything is wiped when you close the tab or quit Tovane.`,
    stillVisible: t`<b>Still visible to:</b> websites you sign in to, your network, and your internet provider.`,
  };
}

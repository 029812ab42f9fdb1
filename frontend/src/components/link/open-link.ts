import { canRunAsScript } from "#shared/url/link-checks.ts";
import { runtime } from "../../runtime.ts";

/** The one way in which a page opens an address; with `activate` false, in the background. */
export function openLink(url: string, options: { activate?: boolean } = {}) {
  if (!canRunAsScript(url)) void runtime.panes.navigation.smartOpenUrl(url, options);
}

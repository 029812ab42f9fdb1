import type { SmartOpenOptions } from "#shared/runtime/workspace/panes/navigation/pane-navigation.ts";
import { canRunAsScript } from "#shared/url/link-checks.ts";
import { runtime } from "../../runtime.ts";

/** The one way in which a page opens an address. A toast tells why one does not open. */
export function openLink(url: string, options: SmartOpenOptions = {}) {
  if (!canRunAsScript(url)) void runtime.panes.navigation.smartOpenUrl(url, options);
}

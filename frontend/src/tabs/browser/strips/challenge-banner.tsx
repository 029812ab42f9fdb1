/*
 * Draws the strip about a site's visitor check from what `browserChallenge` reports for the tab,
 * and hands a press on its button back there as a retry.
 */
import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import { Button } from "../../../components/button/button.tsx";
import { runtime } from "../../../runtime.ts";
import { Strip } from "./strip.ts";

/** Says that the site wants to know whether its visitor is a person. */
export const ChallengeBanner = observer(function ChallengeBanner(props: { browserTabId: string }) {
  const { browserTabId } = props;
  const { browserChallenge } = runtime;
  // `mode` reaches the strip as `data-mode`, which tints it for "failed" and "user_action"; an
  // empty `subtitle` leaves the button with "Try again".
  const { mode, showRetry, subtitle, title, visible } = browserChallenge.bannerForTab(browserTabId);
  if (!visible) return null;
  return (
    <Strip role="status" data-mode={mode}>
      {title}
      {showRetry && (
        <Button $size="sm" onClick={() => browserChallenge.retry(browserTabId)}>
          {subtitle || t`Try again`}
        </Button>
      )}
    </Strip>
  );
});

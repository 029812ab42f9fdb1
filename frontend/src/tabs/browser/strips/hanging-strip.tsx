/*
 * Draws the message and the two buttons for a page that doesn't respond; it keeps no state and
 * leaves both actions to its caller.
 */
import { t } from "@lingui/core/macro";
import { Button } from "../../../components/button/button.tsx";
import { Strip } from "./strip.ts";

interface HangingStripProps {
  onWait(): void;
  /**
   * An async function fits here too, but nothing awaits its promise.
   */
  onReload(): void;
}

/** Above a page that stands still. */
export function HangingStrip({ onWait, onReload }: HangingStripProps) {
  return (
    <Strip role="status">
      {t`This page isn't responding.`}
      <Button $size="sm" onClick={onWait}>
        {t`Wait`}
      </Button>
      <Button $size="sm" onClick={onReload}>
        {t`Reload`}
      </Button>
    </Strip>
  );
}

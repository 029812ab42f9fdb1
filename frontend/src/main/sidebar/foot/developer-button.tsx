/*
 * Opens a popover for developers and links it to a `DeveloperMenu` that is created once and then
 * kept in state. The menu object holds whether it is open and what it shows, and the actions of
 * the popover go back to it.
 */
import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import { useEffect, useState } from "react";
import type { DeveloperMenu } from "#shared/runtime/control/dev-tools/developer-menu.ts";
import { fetchCommandCode } from "#shared/runtime/ground/page/fetch-code.ts";
import type { DevBuildAction } from "#shared/types/developer-menu.ts";
import { PanelContentKey } from "#shared/types/overlay.ts";
import { OverlayPopoverTrigger } from "../../../components/popover/overlay-popover-trigger.tsx";
import { OverlayTooltip } from "../../../components/tooltip/overlay-tooltip.tsx";
import { runtime } from "../../../runtime.ts";
import { NavButton } from "../nav-button.ts";

/** Opens the developers' menu, whose code comes with the first press. */
export const DeveloperButton = observer(function DeveloperButton() {
  const [menu, setMenu] = useState<DeveloperMenu | null>(null);
  const isOpen = menu?.isOpen ?? false;
  // Whatever `answerPreviews` returns becomes the effect's cleanup. Before the first press there
  // is no menu, and nothing runs.
  useEffect(() => menu?.answerPreviews(), [menu]);

  const setOpen = async (open: boolean) => {
    if (menu) return menu.setOpen(open);
    const code = await fetchCommandCode(
      runtime,
      () => import("#shared/runtime/control/dev-tools/developer-menu.ts"),
    );
    // Without the code the state stays null, so the next press tries again.
    if (!code) return;
    const first = new code.DeveloperMenu(runtime);
    // Opened before it goes into the state, so it is already open when first drawn.
    first.setOpen(open);
    setMenu(first);
  };

  const label = t`Developers' menu`;
  return (
    <OverlayTooltip text={label}>
      <OverlayPopoverTrigger
        open={isOpen}
        onOpenChange={(open) => void setOpen(open)}
        side="top"
        contentKey={PanelContentKey.DevBuild}
        contentProps={isOpen ? { ...menu?.fields } : undefined}
        onAction={(action) => menu?.run(action as DevBuildAction)}
      >
        <NavButton aria-label={label}>D</NavButton>
      </OverlayPopoverTrigger>
    </OverlayTooltip>
  );
});

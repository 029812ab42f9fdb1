import type { ComponentProps } from "react";
import { IconButton } from "../../../components/button/icon-button.tsx";
import { OverlayTooltip } from "../../../components/tooltip/overlay-tooltip.tsx";

interface ToolbarButtonProps extends Omit<ComponentProps<typeof IconButton>, "aria-label"> {
  /** Its name, and its tooltip, which lies above the page. */
  label: string;
  shortcut?: string;
}

/** A control beside the address field. */
export function ToolbarButton({ label, shortcut, ...rest }: ToolbarButtonProps) {
  return (
    <OverlayTooltip text={label} shortcut={shortcut} side="bottom">
      <IconButton $variant="plain" aria-label={label} {...rest} />
    </OverlayTooltip>
  );
}

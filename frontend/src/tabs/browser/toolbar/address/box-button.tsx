import type { ComponentProps } from "react";
import { PlainButton } from "../../../../components/button/button.tsx";
import { OverlayTooltip } from "../../../../components/tooltip/overlay-tooltip.tsx";

interface BoxButtonProps extends Omit<ComponentProps<typeof PlainButton>, "aria-label"> {
  /** Its name, and its tooltip, which lies above the page. */
  label: string;
}

/** A control within the box of the address. */
export function BoxButton({ label, ...rest }: BoxButtonProps) {
  return (
    <OverlayTooltip text={label} side="bottom">
      <PlainButton $size="sm" square aria-label={label} {...rest} />
    </OverlayTooltip>
  );
}

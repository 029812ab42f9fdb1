import { OverlayTooltip, type OverlayTooltipProps } from "./overlay-tooltip.tsx";

interface SimpleTooltipProps extends Omit<OverlayTooltipProps, "text" | "delayMs"> {
  content?: string | null;
  delayDuration?: number;
}

/** An `OverlayTooltip` that stays closed while it has nothing to say. */
export function SimpleTooltip({ content, delayDuration, disabled, ...rest }: SimpleTooltipProps) {
  return (
    <OverlayTooltip
      {...rest}
      text={content ?? ""}
      delayMs={delayDuration}
      disabled={disabled || !content}
    />
  );
}

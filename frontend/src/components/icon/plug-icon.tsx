/*
 * Draws the plug glyph turned a quarter counterclockwise, 16 pixels large by default.
 */
import { PlugIcon as Plug } from "@phosphor-icons/react/Plug";

const turned = { transform: "rotate(-90deg)" };

/** Stands for connectors. */
export function PlugIcon({ size = 16 }: { size?: number }) {
  return <Plug size={size} style={turned} />;
}

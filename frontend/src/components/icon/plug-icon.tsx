import type { IconWeight } from "@phosphor-icons/react";
import { PlugIcon as Plug } from "@phosphor-icons/react/Plug";

const turned = { transform: "rotate(-90deg)" };

/** Stands for connectors. */
export function PlugIcon({ size = 16, weight }: { size?: number; weight?: IconWeight }) {
  return <Plug size={size} weight={weight} style={turned} />;
}

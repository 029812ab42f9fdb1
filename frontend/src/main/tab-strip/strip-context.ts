/*
 * Hands the strip's controller to the chips below it; without a provider `useStrip` throws.
 */
import { createContext, use } from "react";
import type { StripController } from "./strip-controller.ts";

export const StripContext = createContext<StripController | null>(null);

export function useStrip(): StripController {
  const strip = use(StripContext);
  if (!strip) throw new Error("Chips need a TabStrip around them");
  return strip;
}

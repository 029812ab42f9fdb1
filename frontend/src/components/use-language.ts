import { LinguiContext } from "@lingui/react";
import { useContext } from "react";

/**
 * Has a component drawn again when the language changes. The build adds the call to those that observe nothing, in each
 * file with texts (`scripts/vite/messages.ts`).
 */
export function useLanguage() {
  useContext(LinguiContext);
}

/*
 * Builds the commands that turn ad blocking, password autofill and adblock logging on or off. The
 * label names what choosing the command will do and the sublabel how things stand: while blocking
 * is on, they read "Disable ad blocker" and "On". Both are read when the list is built, so it has
 * to be built anew after a switch.
 */
import { t } from "@lingui/core/macro";
import type { AppRuntime } from "../../app-runtime.ts";
import { keywordsOf } from "./keywords.ts";
import type { PaletteAction } from "./palette-records.ts";

/** The switches of the embedded browser. */
export function browserSwitches({
  browser,
  env,
  passwordFill,
  session,
}: AppRuntime): PaletteAction[] {
  const { adblock } = browser;
  // Autofill depends on this too: without an ad blocker store, or without a user, it is not
  // offered either.
  if (!adblock || !session.isLoggedInAsUser) return [];
  const stateOf = (isOn: boolean) => (isOn ? t`On` : t`Off`);
  const blocking: PaletteAction = {
    id: "toggle-adblock",
    label: adblock.enabled ? t`Disable ad blocker` : t`Enable ad blocker`,
    sublabel: stateOf(adblock.enabled),
    iconName: "shield",
    keywords: keywordsOf(t`adblock, ads, block, shield, tracker, privacy, enable, disable, toggle`),
    onSelect: () => adblock.toggle(),
  };
  const logging: PaletteAction = {
    id: "toggle-adblock-logging",
    label: adblock.loggingEnabled ? t`Stop adblock logging` : t`Start adblock logging`,
    sublabel: stateOf(adblock.loggingEnabled),
    iconName: "bug",
    keywords: keywordsOf(t`adblock, debug, log, logging, diagnostic, trace`),
    onSelect: () => adblock.toggleLogging(),
  };
  const { enabled: isFilling } = passwordFill;
  const filling: PaletteAction = {
    id: "toggle-autofill",
    label: isFilling ? t`Disable password autofill` : t`Enable password autofill`,
    sublabel: stateOf(isFilling),
    iconName: "key",
    keywords: keywordsOf(t`autofill, password, fill, login, credentials, enable, disable, toggle`),
    onSelect: () => passwordFill.toggleEnabled(),
  };
  // Logging is left out in "prod".
  return env === "prod" ? [blocking, filling] : [blocking, filling, logging];
}

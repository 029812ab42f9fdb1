import { observer } from "mobx-react-lite";
import { useEffect } from "react";
import { i18n } from "#shared/locale/i18n.ts";
import { runtime } from "../../runtime.ts";
import { installKeyboardLayer } from "./keyboard-layer.ts";

export const WindowShortcuts = observer(function WindowShortcuts() {
  const { locale } = i18n;
  // biome-ignore lint/correctness/useExhaustiveDependencies: in another language the keys have other names
  useEffect(() => installKeyboardLayer(runtime), [locale]);
  return null;
});

import { t } from "@lingui/core/macro";
import { isComposingKey } from "#shared/runtime/ground/shortcuts/shortcut-keys.ts";
import { runtime } from "../../runtime.ts";

/** Takes the keyboard while the settings are on their way, for their search. Nobody sees it. */
export function FirstSearch() {
  const { settings } = runtime;
  return (
    <input
      ref={focusField}
      aria-label={t`Search settings…`}
      style={{ position: "fixed", opacity: 0 }}
      onChange={({ target }) => {
        settings.firstSearch = target.value;
      }}
      onKeyDown={({ key, nativeEvent }) => {
        if (key === "Escape" && !isComposingKey(nativeEvent)) settings.close();
      }}
    />
  );
}

/** As a ref that stays the same it is called once, so the keyboard may go elsewhere meanwhile. */
function focusField(field: HTMLInputElement | null) {
  field?.focus();
}

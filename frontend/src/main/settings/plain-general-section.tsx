/*
 * Draws the General section: a card for language and theme, then the settings of the space. Both
 * controls show the value that the runtime holds and pass a choice back to it, so they keep no
 * state of their own.
 */
import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import { SegmentedControl } from "../../components/form/segmented-control.tsx";
import { Card } from "../../components/page/card.ts";
import { Select } from "../../components/select/select.tsx";
import { runtime } from "../../runtime.ts";
import { Setting } from "./plain-page.tsx";
import { PlainSpaceSettings } from "./plain-space-settings.tsx";
import { Section } from "./section.tsx";

/** Language and theme, and the open space. */
export function PlainGeneralSection() {
  return (
    <Section title={t`General`}>
      <Card>
        <LanguageSetting />
        <ThemeSetting />
      </Card>
      <PlainSpaceSettings />
    </Section>
  );
}

/**
 * Each language is listed by its own name, with the other label below only if it differs:
 * "Deutsch" would have "German" under it, "English" nothing. The title also names the select for
 * screen readers.
 */
const LanguageSetting = observer(function LanguageSetting() {
  const { locale } = runtime;
  const title = t`Language`;
  return (
    <Setting title={title}>
      <Select
        aria-label={title}
        value={locale.currentLocale}
        options={locale.options.map(({ code, label, nativeLabel }) => ({
          value: code,
          label: nativeLabel,
          subtitle: label === nativeLabel ? undefined : label,
        }))}
        onChange={(code) => locale.setLocale(code)}
      />
    </Setting>
  );
});

const ThemeSetting = observer(function ThemeSetting() {
  const { theme } = runtime;
  return (
    <Setting title={t`Theme`}>
      <SegmentedControl
        options={theme.options}
        value={theme.mode}
        onChange={(mode) => theme.setMode(mode)}
      />
    </Setting>
  );
});

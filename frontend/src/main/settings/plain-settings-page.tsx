/*
 * Shows all settings on one scrolling page: language, theme and default model first, then the open
 * space, then the sections that load on demand. Values are read from the runtime's stores inside
 * observers and written back through the stores' own setters, so the rows for language, theme and
 * model hold no copy of them. The section asked for by a link comes from the settings store. If
 * its name is in the table, the page scrolls to it and follows it while the list grows; if not, a
 * note names it above the cards.
 */
import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import { type ComponentType, type RefObject, useEffect, useRef } from "react";
import styled from "styled-components";
import {
  costTierDescription,
  costTierLabel,
  effortDescription,
  effortLabel,
} from "#shared/runtime/models/model-labels.ts";
import { modelOptions } from "#shared/runtime/models/model-options.ts";
import { SegmentedControl } from "../../components/form/segmented-control.tsx";
import { onDemand } from "../../components/on-demand.tsx";
import { Card } from "../../components/page/card.ts";
import { PageDescription, PageHeader, PageTitle } from "../../components/page/page-text.ts";
import { Select } from "../../components/select/select.tsx";
import { spacing } from "../../components/tokens/sizes.ts";
import { runtime } from "../../runtime.ts";
import { ComputersSection } from "./computers/computers-section.tsx";
import { Page, SectionNote, Setting } from "./plain-page.tsx";
import { PlainSpaceSettings } from "./plain-space-settings.tsx";

/** A list this short is read faster than it is searched. */
const searchThreshold = 6;

/** By their names in links. Each stands by itself, and comes with its own code. */
const sections: Record<string, ComponentType> = {
  members: onDemand(async () => (await import("./members/members-section.tsx")).MembersSection),
  computers: onDemand(async () => {
    // The view cannot be drawn without its panel, so the loader waits for the panel and then
    // returns a component that closes over it. The other loaders wait for a module instead.
    const panel = await runtime.computerSettings.openPanel();
    return () => <ComputersSection panel={panel} />;
  }),
  browsers: onDemand(async () => (await import("./browsers/browsers-section.tsx")).BrowsersSection),
  databases: onDemand(
    async () => (await import("./databases/databases-section.tsx")).DatabasesSection,
  ),
  storages: onDemand(async () => (await import("./storages/storages-section.tsx")).StoragesSection),
  "api-keys": onDemand(
    async () => (await import("./api-keys/api-keys-section.tsx")).ApiKeysSection,
  ),
  "ai-tool-policies": onDemand(
    async () => (await import("./ai-safety/tool-policies-section.tsx")).ToolPoliciesSection,
  ),
  "ai-limits": onDemand(
    async () => (await import("./ai-safety/ai-limits-section.tsx")).AiLimitsSection,
  ),
  updates: onDemand(async () => (await import("./updates/updates-section.tsx")).UpdatesSection),
};

/**
 * The scroll margin equals the top padding of the page, so a section that is scrolled into view
 * stops 56px below the upper edge and not right against it. The zero minimum of the column lets
 * wide content shrink instead of stretching the grid.
 */
const Sections = styled.div`
  display: grid;
  grid-template-columns: minmax(0, 1fr);
  gap: ${spacing.xl * 2}px;
  padding-top: ${spacing.xl}px;

  > * {
    scroll-margin-top: 56px;
  }
`;

/**
 * The ref goes on the list of loaded sections alone, since those carry the data-section marks by
 * which the hook finds its target. With no section asked for, neither the note nor the scrolling
 * comes into play.
 */
export const PlainSettingsPage = observer(function PlainSettingsPage() {
  const section = runtime.settings.openSectionId;
  const list = useRef<HTMLDivElement>(null);
  useSectionInView(list, section);
  return (
    <Page>
      <PageHeader>
        <PageTitle>{t`Settings`}</PageTitle>
        <PageDescription>{t`Your choices follow you to every device.`}</PageDescription>
      </PageHeader>
      {section && !sections[section] && <SectionNote section={section} />}
      <Card>
        <LanguageSetting />
        <ThemeSetting />
      </Card>
      <Card>
        <ModelSettings />
      </Card>
      <PlainSpaceSettings />
      <Sections ref={list}>
        {Object.entries(sections).map(([id, View]) => (
          <div key={id} data-section={id}>
            <View />
          </div>
        ))}
      </Sections>
    </Page>
  );
});

/** Those above it arrive after it and push it away. So it is followed until the user does something. */
function useSectionInView(list: RefObject<HTMLElement | null>, id: string | null) {
  // Runs again when another section is asked for; the cleanup of the former run comes first, so
  // two targets never compete for the scroll position.
  useEffect(() => {
    // The name may hold any characters. Without the escape, a quote in it would end the attribute
    // value early and make the selector invalid, and querySelector would throw.
    const section = id && list.current?.querySelector(`[data-section="${CSS.escape(id)}"]`);
    if (!list.current || !section) return;
    // An observer also reports once when it starts to observe, so this callback does the first
    // scroll as well as the later ones.
    const growth = new ResizeObserver(() => section.scrollIntoView());
    // The list is observed and not the section: when a section above gets its content, the target
    // moves but keeps its own size, while the height of the list changes.
    growth.observe(list.current);
    const stop = () => growth.disconnect();
    // Scroll events are left out because scrollIntoView causes them too, and the following would
    // end itself at its first step.
    const gestures = ["wheel", "pointerdown", "keydown"];
    // Each listener goes after its own first event, but the other two stay until the cleanup. A
    // second stop does no harm, since disconnecting twice changes nothing.
    for (const gesture of gestures) window.addEventListener(gesture, stop, { once: true });
    return () => {
      stop();
      for (const gesture of gestures) window.removeEventListener(gesture, stop);
    };
  }, [list, id]);
}

/**
 * Each language is listed under its native name. The other label is added as a subtitle where the
 * two differ, so a language whose names are equal does not show the same word twice.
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

/**
 * Effort and cost tier are kept per model id, so choosing another default model also changes which
 * levels the two rows below show and set. If no model is found for the id, both lists are
 * undefined and those rows vanish, while the choice of the model stays.
 */
const ModelSettings = observer(function ModelSettings() {
  const models = runtime.modelPreferences;
  const id = models.getDefaultModelId();
  const model = models.modelForId(id);
  const title = t`Default model`;
  // Asks for a fresh catalog once per mount. The void matters: an effect may return nothing but a
  // cleanup function, and the arrow would otherwise hand React what the call returns.
  useEffect(() => void runtime.modelPreferences.refreshModelCatalog(), []);

  return (
    <>
      <Setting title={title}>
        <Select
          aria-label={title}
          value={id}
          options={modelOptions(runtime).all.map(({ id, name, subtitle }) => ({
            value: id,
            label: name,
            subtitle,
          }))}
          searchThreshold={searchThreshold}
          onChange={(chosen) => models.persistDefaultModelId(chosen)}
        />
      </Setting>
      <LevelSetting
        title={t`Effort`}
        levels={model?.effortOptions}
        value={models.effortFor(id)}
        labelOf={effortLabel}
        descriptionOf={effortDescription}
        onChange={(effort) => models.setEffortFor(id, effort)}
      />
      <LevelSetting
        title={t`Cost tier`}
        levels={model?.costTierOptions}
        value={models.costTierFor(id)}
        labelOf={costTierLabel}
        descriptionOf={costTierDescription}
        onChange={(tier) => models.setCostTierFor(id, tier)}
      />
    </>
  );
});

/**
 * The two level rows differ only in what is passed here. The label function is called for each
 * level in the list, the description function just for the chosen one.
 */
interface LevelSettingProps {
  title: string;
  levels: string[] | undefined;
  value: string | null;
  labelOf(level: string): string;
  descriptionOf(level: string): string;
  onChange(level: string): void;
}

/** Nothing for a model that has no such levels. */
function LevelSetting({
  title,
  levels,
  value,
  labelOf,
  descriptionOf,
  onChange,
}: LevelSettingProps) {
  // Both are needed: the list fills the menu, and the description is looked up from the value. An
  // empty list is not a missing one and passes this check.
  if (!levels || !value) return null;
  return (
    <Setting title={title} subtitle={descriptionOf(value)}>
      <Select
        aria-label={title}
        value={value}
        options={levels.map((level) => ({ value: level, label: labelOf(level) }))}
        searchThreshold={searchThreshold}
        onChange={onChange}
      />
    </Setting>
  );
}

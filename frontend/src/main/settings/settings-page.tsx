import { t } from "@lingui/core/macro";
import { action, reaction } from "mobx";
import { observer } from "mobx-react-lite";
import { type KeyboardEvent, useLayoutEffect, useRef, useState } from "react";
import { flushSync } from "react-dom";
import styled from "styled-components";
import { SettingsNavigation } from "#shared/runtime/control/settings/settings-navigation.ts";
import { textFields } from "#shared/runtime/ground/page/text-fields.ts";
import { isComposingKey } from "#shared/runtime/ground/shortcuts/shortcut-keys.ts";
import { useStrayLetters } from "../../components/field/use-stray-letters.ts";
import { SearchField } from "../../components/form/search-field.tsx";
import { PageDescription } from "../../components/page/page-text.ts";
import { tint } from "../../components/tokens/colors.ts";
import { runtime } from "../../runtime.ts";
import { pageMetrics } from "./page-metrics.ts";
import { SectionList } from "./section-list.tsx";
import { SectionScroll } from "./section-scroll.ts";
import { SettingsSectionStrip } from "./settings-section-strip.tsx";
import { type SettingsSection, settingsSections } from "./settings-sections.tsx";
import { NavigationSizer, SettingsSidebar } from "./settings-sidebar.tsx";
import { useSidebarRoom } from "./use-sidebar-room.ts";

const { columnWidth, edge, headHeight, searchHeight, stripHeight } = pageMetrics;

/** Its own height is at hand for the sidebar, and for the last section, below which the page may end. */
const Area = styled.div`
  --bg-hover: var(--fill-subtle);
  --bg-active: ${tint("--text-primary", 0.1)};
  --head-height: ${headHeight}px;
  flex: 1;
  min-height: 0;
  padding: 0 ${edge}px ${edge}px;
  overflow: hidden auto;
  container-type: size;
  background: var(--tovane-shell-surface-bg);
  will-change: scroll-position;

  &[data-strip] {
    --head-height: ${headHeight + stripHeight}px;
  }
`;

const Column = styled.div`
  max-width: ${columnWidth}px;
  margin: 0 auto;
`;

/** Sections pass beneath it, with the light around their cards. */
const Head = styled.div`
  position: sticky;
  top: 0;
  z-index: 1;
  height: ${headHeight}px;
  pointer-events: none;

  &::before {
    content: "";
    position: absolute;
    inset: 0 -${edge / 2}px calc(${headHeight}px - var(--head-height));
    background: linear-gradient(var(--tovane-shell-surface-bg) calc(100% - 24px), transparent);

    /* The system's colours take the place of all that fade. */
    @media (forced-colors: active) {
      background: Canvas;
    }
  }

  > * {
    position: relative;
    pointer-events: auto;
  }
`;

/**
 * Makes room for the strip. When the strip comes or goes, a change of padding moves what is in view with the head;
 * a browser would hold it in place against a change of height.
 */
const Content = styled.div`
  padding-top: calc(var(--head-height) - ${headHeight}px);

  /* Keeps what is scrolled into view clear of the head. The page as a whole would also scroll for the keyboard in the head. */
  * {
    scroll-margin-top: var(--head-height);
  }
`;

const Search = styled.div`
  padding-top: ${edge}px;

  > label {
    height: ${searchHeight}px;
  }
`;

/** All that can be set, one section below the other. */
export const SettingsPage = observer(function SettingsPage() {
  const { settings } = runtime;
  const sections = settingsSections();
  const [navigation] = useState(() => settings.navigation ?? startNavigation(sections));
  const area = useRef<HTMLDivElement>(null);
  const sizer = useRef<HTMLDivElement>(null);
  const scroll = useRef<SectionScroll>(null);
  const sidebarWidth = useSidebarRoom(area, sizer);
  // Its first field is the search.
  useStrayLetters(area, () => area.current?.querySelector("input")?.focus());

  useLayoutEffect(() => {
    if (!area.current) return;
    const sectionScroll = new SectionScroll(area.current, navigation);
    scroll.current = sectionScroll;
    return () => sectionScroll.close();
  }, [navigation]);

  const choose = (id: string) => {
    // What the search has hidden must be there before the way to it is known.
    flushSync(() => navigation.choose(id));
    scroll.current?.choose(id);
  };
  const rows = { navigation, sections, onChoose: choose };
  return (
    <Area ref={area} data-strip={sidebarWidth === null || undefined} onKeyDown={leaveField}>
      <Column>
        <Head>
          <SettingsSearch navigation={navigation} textsOf={() => sectionTexts(area.current)} />
          <NavigationSizer ref={sizer} sections={sections} />
          {sidebarWidth === null ? (
            <SettingsSectionStrip {...rows} />
          ) : (
            <SettingsSidebar {...rows} width={sidebarWidth} />
          )}
        </Head>
        <Content>
          <SectionList navigation={navigation} sections={sections} />
          <NothingFound navigation={navigation} sections={sections} />
        </Content>
      </Column>
    </Area>
  );
});

/** With it the trees of computers and browsers are as open as they are by default. */
const startNavigation = action((sections: readonly SettingsSection[]) => {
  runtime.computerSettings.treeExpanded.clear();
  const { settings } = runtime;
  settings.navigation = new SettingsNavigation(sections);
  settings.navigation.setSearch(settings.firstSearch);
  return settings.navigation;
});

/** An Escape in a text field leaves it, and the next one closes the page. */
function leaveField({ key, target, nativeEvent }: KeyboardEvent) {
  if (key !== "Escape" || isComposingKey(nativeEvent)) return;
  if (target instanceof HTMLElement && target.matches(textFields)) target.blur();
}

const namedControls = "[aria-label], [placeholder], option";

/** The titles of rows, the texts of buttons and all else by which a user knows a section. */
function sectionTexts(page: HTMLElement | null): Map<string, string> {
  const sections = [...(page?.querySelectorAll<HTMLElement>("[data-section]") ?? [])];
  return new Map(
    sections.map((section) => {
      const names = [...section.querySelectorAll(namedControls)].map(
        (control) => control.getAttribute("aria-label") ?? control.getAttribute("placeholder"),
      );
      return [section.dataset.section ?? "", [section.textContent, ...names].join(" ")];
    }),
  );
}

const NothingFound = observer(function NothingFound(props: {
  navigation: SettingsNavigation;
  sections: readonly SettingsSection[];
}) {
  const { navigation, sections } = props;
  const isFound = sections.some((section) => navigation.matches(section));
  return <PageDescription role="status">{!isFound && t`Nothing found`}</PageDescription>;
});

const SettingsSearch = observer(function SettingsSearch({
  navigation,
  textsOf,
}: {
  navigation: SettingsNavigation;
  textsOf(): Map<string, string>;
}) {
  const input = useRef<HTMLInputElement>(null);
  useLayoutEffect(() => {
    const focus = () => input.current?.focus({ preventScroll: true });
    return reaction(() => navigation.reopenings, focus, { fireImmediately: true });
  }, [navigation]);
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key !== "Escape" || isComposingKey(event.nativeEvent)) return;
    event.stopPropagation();
    if (navigation.search) navigation.setSearch("");
    else runtime.settings.close();
  };
  return (
    <Search>
      <SearchField
        ref={input}
        value={navigation.search}
        placeholder={t`Search settings…`}
        onChange={(search) => navigation.setSearch(search, textsOf())}
        onKeyDown={onKeyDown}
      />
    </Search>
  );
});

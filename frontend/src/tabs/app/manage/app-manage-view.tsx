/*
 * Lays out the manage view of an app: a navigation beside the one section that is chosen. The
 * parent holds the choice; a click reports the wanted section through onSectionChange, and the
 * view changes when the new value comes back as a prop. The section id ties the parts together: it
 * finds the icon and texts in sections(), the component in contents, and the colour of the news
 * dot in sectionTone.
 */
import { t } from "@lingui/core/macro";
import { BroadcastIcon } from "@phosphor-icons/react/Broadcast";
import { CubeIcon } from "@phosphor-icons/react/Cube";
import { GearIcon } from "@phosphor-icons/react/Gear";
import { InfoIcon } from "@phosphor-icons/react/Info";
import { LockIcon } from "@phosphor-icons/react/Lock";
import { observer } from "mobx-react-lite";
import { type ReactNode, useRef } from "react";
import styled from "styled-components";
import type { OpenApp } from "#shared/runtime/apps/app-tab/open-app.ts";
import type { StatusTone } from "#shared/runtime/apps/app-tab/releases/status-tone.ts";
import type { AppTabConfig } from "#shared/types/tab-config.ts";
import { useCenteredCurrent } from "../../../components/page/center-current.ts";
import { PageDescription, PageHeader, PageTitle } from "../../../components/page/page-text.ts";
import { fontSizes, spacing } from "../../../components/tokens/sizes.ts";
import { toneColor } from "../tone-color.ts";
import { AccessSection } from "./access-section.tsx";
import { ActivitySection } from "./activity-section.tsx";
import { ConfigNotice } from "./config-notice.tsx";
import { ContentsSection } from "./contents-section.tsx";
import { GeneralSection } from "./general-section.tsx";
import { SettingsSection } from "./settings-section.tsx";

export type AppSection = NonNullable<AppTabConfig["contentSection"]>;

/**
 * The size container for the 720px queries below. The stable gutter keeps room for the scrollbar,
 * so the centred columns do not jump between a short section and a long one.
 */
const Page = styled.div`
  flex: 1;
  min-height: 0;
  overflow: auto;
  scrollbar-gutter: stable;
  container-type: inline-size;
`;

/**
 * At 720px the navigation moves above the section. ManageSurface in the app tab view adds room for
 * the sample switcher at the same width, so the two values belong together. The zero minimum lets
 * the content column shrink below the width of long content.
 */
const Columns = styled.div`
  display: grid;
  grid-template-columns: max-content minmax(0, 560px);
  justify-content: center;
  gap: 40px;
  padding: 32px ${spacing.xl}px;

  @container (max-width: 720px) {
    grid-template-columns: minmax(0, 1fr);
    gap: 24px;
    padding-top: ${spacing.xl}px;
  }
`;

/**
 * Sticking needs align-self: start, since a stretched item would fill its grid row and have no way
 * to move. The offset of 32px equals the top padding of Columns, so the navigation stays where it
 * begins. When narrow it becomes a row that scrolls sideways, with entries that keep their width.
 */
const Navigation = styled.nav`
  position: sticky;
  top: 32px;
  display: flex;
  flex-direction: column;
  align-self: start;
  min-width: 150px;

  @container (max-width: 720px) {
    position: static;
    flex-direction: row;
    min-width: 0;
    overflow-x: auto;
    scrollbar-width: none;
  }
`;

const Entry = styled.button`
  display: flex;
  flex: none;
  align-items: center;
  gap: ${spacing.md}px;
  height: 32px;
  padding: 0 ${spacing.lg}px;
  border: none;
  border-radius: var(--radius-sm);
  background: none;
  color: var(--text-secondary);
  font-size: ${fontSizes.body}px;
  white-space: nowrap;

  &:hover {
    background: var(--bg-hover);
  }

  &[aria-current] {
    background: var(--fill-hover);
    color: var(--text-primary);
  }
`;

const Dot = styled.span`
  width: 5px;
  height: 5px;
  border-radius: 50%;
  forced-color-adjust: none;
`;

const Section = styled.section`
  display: flex;
  flex-direction: column;
  gap: 24px;
`;

interface SectionProps {
  app: OpenApp;
  section: AppSection;
}

interface AppManageViewProps extends SectionProps {
  /**
   * Only asks for a section; the caller has to pass the new one back in.
   */
  onSectionChange(section: AppSection): void;
}

/** What an app is made of and how it is doing, beside its page. */
export function AppManageView({ app, section, onSectionChange }: AppManageViewProps) {
  const navigation = useRef<HTMLElement>(null);
  useCenteredCurrent(navigation, section);
  return (
    <Page data-allow-shell-tab-focus="true">
      <Columns>
        <Navigation ref={navigation} aria-label={t`Manage app`}>
          {sections().map(({ id, icon, label }) => (
            <Entry
              key={id}
              type="button"
              aria-current={id === section ? "page" : undefined}
              onClick={() => onSectionChange(id)}
            >
              {icon}
              {label}
              <NewsDot app={app} section={id} />
            </Entry>
          ))}
        </Navigation>
        <SectionPage app={app} section={section} />
      </Columns>
    </Page>
  );
}

/** Something in that section goes on, or waits for the user. */
const NewsDot = observer(function NewsDot({ app, section }: SectionProps) {
  // The tone is read inside this small observer, so a change in the draft renders the dots again
  // and not the whole manage view.
  const tone = sectionTone(app, section);
  return tone && <Dot style={{ background: toneColor(tone) }} />;
});

/**
 * Gives the colour of a section's dot, or null for none. Without a draft bar no section has one.
 */
function sectionTone({ draft }: OpenApp, section: AppSection): StatusTone | null {
  const { bar } = draft;
  if (!bar) return null;
  const { id, isRunning } = bar.action;
  // The status of the bar comes first. Without a status, a running "save" gives orange and any
  // other action gives no dot.
  if (section === "draft")
    return bar.status?.tone ?? (id === "save" && isRunning ? "orange" : null);
  // These actions wait for the user in the release section: "publish" makes its dot blue, while
  // "pull" leaves it without one.
  const isAboutRelease = ["publish", "retry-publish", "review-release"].includes(id);
  return section === "release" && isAboutRelease ? "blue" : null;
}

/**
 * The ids differ from the labels on screen: "release" is shown as Activity, "draft" as Contents. A
 * new section needs an entry here and one in sections().
 */
const contents = {
  overview: GeneralSection,
  access: AccessSection,
  release: ActivitySection,
  draft: ContentsSection,
  settings: SettingsSection,
};

function SectionPage({ app, section }: SectionProps) {
  // An id that is not in the list gives no title and no subtitle, instead of failing on undefined.
  const { label, subtitle } = sections().find(({ id }) => id === section) ?? {};
  // Each section is a component of its own, so React unmounts the old one on a change, and state
  // kept inside it is lost.
  const Content = contents[section];
  return (
    <Section>
      <PageHeader>
        <PageTitle>{label}</PageTitle>
        <PageDescription>{subtitle}</PageDescription>
      </PageHeader>
      <ConfigNotice app={app} />
      <Content app={app} />
    </Section>
  );
}

/**
 * A function and not a constant, so the texts are translated on each call; a constant would keep
 * the language that was active at import. The order of the entries is the order in the navigation.
 */
function sections(): { id: AppSection; icon: ReactNode; label: string; subtitle: string }[] {
  return [
    {
      id: "overview",
      icon: <InfoIcon size={14} />,
      label: t`General`,
      subtitle: t`Name and description for your app.`,
    },
    {
      id: "access",
      icon: <LockIcon size={14} />,
      label: t`Access`,
      subtitle: t`Manage the live address and who can open it.`,
    },
    {
      id: "release",
      icon: <BroadcastIcon size={14} />,
      label: t`Activity`,
      subtitle: t`Publishing status, output, and previous versions.`,
    },
    {
      id: "draft",
      icon: <CubeIcon size={14} />,
      label: t`Contents`,
      subtitle: t`The website, processes, and skills included in this app.`,
    },
    {
      id: "settings",
      icon: <GearIcon size={14} />,
      label: t`Settings`,
      subtitle: t`Manage app deletion.`,
    },
  ];
}

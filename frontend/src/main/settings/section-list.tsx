import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import type { ReactNode } from "react";
import styled from "styled-components";
import type { SettingsNavigation } from "#shared/runtime/control/settings/settings-navigation.ts";
import { InfoCallout } from "../../components/page/info.tsx";
import { PageDescription, PageHeader, PageTitle } from "../../components/page/page-text.ts";
import { runtime } from "../../runtime.ts";
import { ErrorBoundary } from "../errors/error-boundary.tsx";
import { Section } from "./section.tsx";
import type { SectionGroup, SectionView, SettingsSection } from "./settings-sections.tsx";

/** Hidden ones leave no gap. The last is high enough that its title, too, can reach the head of the page. */
const Place = styled.div`
  padding-bottom: 104px;

  &:last-of-type {
    min-height: calc(100cqh - var(--head-height));
    padding-bottom: 0;
  }

  &[hidden] {
    display: none;
  }
`;

const Child = styled.div`
  & + & {
    margin-top: 64px;
  }
`;

const GroupHeader = styled(PageHeader)`
  margin-bottom: 32px;
`;

interface SectionListProps {
  navigation: SettingsNavigation;
  sections: readonly SettingsSection[];
}

export function SectionList({ navigation, sections }: SectionListProps) {
  return sections.map((section) => (
    <SectionPlace key={section.id} navigation={navigation} section={section}>
      {section.children ? (
        <Group group={section} />
      ) : (
        <div data-section={section.id}>
          <SectionContent section={section} />
        </div>
      )}
    </SectionPlace>
  ));
}

interface SectionPlaceProps {
  navigation: SettingsNavigation;
  section: SettingsSection;
  children: ReactNode;
}

/** The search hides a section and leaves it built. */
const SectionPlace = observer(function SectionPlace(props: SectionPlaceProps) {
  const { navigation, section, children } = props;
  return <Place hidden={!navigation.matches(section)}>{children}</Place>;
});

/** Its title belongs to the first child, so that the way to that one leads to the title. */
function Group({ group }: { group: SectionGroup }) {
  return group.children.map((child, index) => (
    <Child key={child.id} data-section={child.id}>
      {index === 0 && (
        <GroupHeader>
          <PageTitle>{group.label}</PageTitle>
          {group.description && <PageDescription>{group.description}</PageDescription>}
        </GroupHeader>
      )}
      <SectionContent section={child} />
    </Child>
  ));
}

/** A dialog about one space closes when another opens, since all of the section is built anew. */
const SectionContent = observer(function SectionContent({ section }: { section: SectionView }) {
  const { label, Component } = section;
  const failure = (
    <Section title={label}>
      <InfoCallout>{t`This section could not be shown.`}</InfoCallout>
    </Section>
  );
  return (
    <ErrorBoundary key={runtime.space.currentSpaceId} fallback={failure}>
      <Component />
    </ErrorBoundary>
  );
});

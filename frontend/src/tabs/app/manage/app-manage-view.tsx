import { t } from "@lingui/core/macro";
import { BroadcastIcon } from "@phosphor-icons/react/Broadcast";
import { CubeIcon } from "@phosphor-icons/react/Cube";
import { GearIcon } from "@phosphor-icons/react/Gear";
import { InfoIcon } from "@phosphor-icons/react/Info";
import { LockIcon } from "@phosphor-icons/react/Lock";
import { observer } from "mobx-react-lite";
import type { ReactNode } from "react";
import styled from "styled-components";
import type { OpenApp } from "#shared/runtime/app-tab/open-app.ts";
import type { AppTabConfig } from "#shared/types/tab-config.ts";
import { AppIcon } from "../../../components/icon/app-icon.tsx";
import { Card } from "../../../components/page/card.ts";
import {
  PageDescription,
  PageHeader,
  PageTitle,
  SectionHeading,
} from "../../../components/page/page-text.ts";
import { fontSizes, spacing } from "../../../components/tokens/sizes.ts";
import { CardHeaderRow, EmptyNotice } from "./card-parts.tsx";
import { PageCard, ProcessCardView, SkillCard } from "./component-cards.tsx";

export type AppSection = NonNullable<AppTabConfig["contentSection"]>;

const Page = styled.div`
  flex: 1;
  min-height: 0;
  overflow: auto;
  scrollbar-gutter: stable;
  container-type: inline-size;
`;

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

const Section = styled.section`
  display: flex;
  flex-direction: column;
  gap: 24px;
`;

const Group = styled.div`
  display: flex;
  flex-direction: column;
  gap: ${spacing.lg}px;
`;

interface SectionProps {
  app: OpenApp;
  section: AppSection;
}

interface AppManageViewProps extends SectionProps {
  onSectionChange(section: AppSection): void;
}

/** What an app is made of and how it is doing, beside its page. */
export function AppManageView({ app, section, onSectionChange }: AppManageViewProps) {
  return (
    <Page>
      <Columns>
        <Navigation aria-label={t`Manage app`}>
          {sections().map(({ id, icon, label }) => (
            <Entry
              key={id}
              type="button"
              aria-current={id === section ? "page" : undefined}
              onClick={() => onSectionChange(id)}
            >
              {icon}
              {label}
            </Entry>
          ))}
        </Navigation>
        <SectionPage app={app} section={section} />
      </Columns>
    </Page>
  );
}

function SectionPage({ app, section }: SectionProps) {
  const { label, subtitle } = sections().find(({ id }) => id === section) ?? {};
  return (
    <Section>
      <PageHeader>
        <PageTitle>{label}</PageTitle>
        <PageDescription>{subtitle}</PageDescription>
      </PageHeader>
      {section === "overview" && <General app={app} />}
      {section === "access" && (
        <EmptyNotice text={t`Publish this app to configure its live address and access.`} />
      )}
      {section === "release" && <EmptyNotice text={t`No publishing activity yet.`} />}
      {section === "draft" && <Contents app={app} />}
    </Section>
  );
}

const General = observer(function General({ app }: { app: OpenApp }) {
  const { appId, data, name } = app;
  return (
    <Card>
      <CardHeaderRow
        icon={<AppIcon appId={appId} appName={name} size={34} />}
        title={name}
        subtitle={data.config?.subtitle ?? t`No subtitle yet`}
      />
    </Card>
  );
});

const Contents = observer(function Contents({ app }: { app: OpenApp }) {
  const { skillComponents, uiAndProcessComponents } = app.details;
  return (
    <>
      {uiAndProcessComponents.length > 0 && (
        <CardGroup title={t`Components`} subtitle={t`Screens and processes in this app.`}>
          {uiAndProcessComponents.map((component) =>
            component.type === "ui" ? (
              <PageCard key={component.name} app={app} page={component} />
            ) : (
              <ProcessCardView key={component.name} card={app.processCard(component.name)} />
            ),
          )}
        </CardGroup>
      )}
      {skillComponents.length > 0 && (
        <CardGroup title={t`Skills`} subtitle={t`Skills included in this app.`}>
          {skillComponents.map((skill) => (
            <SkillCard key={skill.name} app={app} skill={skill} />
          ))}
        </CardGroup>
      )}
    </>
  );
});

function CardGroup(props: { title: string; subtitle: string; children: ReactNode }) {
  return (
    <Group>
      <PageHeader>
        <SectionHeading>{props.title}</SectionHeading>
        <PageDescription>{props.subtitle}</PageDescription>
      </PageHeader>
      {props.children}
    </Group>
  );
}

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

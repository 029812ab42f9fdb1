/*
 * Shows the "Customize" page with its three sections for integrations, apps and skills. The
 * customize store says which section is active; within it, a selected connector or app replaces
 * the catalogue with its detail page. Tab and Shift+Tab step through the sections, and the titles
 * in the head switch to one directly. The credentials dialog is mounted beside the content, so it
 * can open over a catalogue as well as over a detail page.
 */
import { msg, t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import { type ComponentType, useLayoutEffect } from "react";
import styled from "styled-components";
import { translate } from "#shared/locale/i18n.ts";
import { catalogOf } from "#shared/runtime/apps/catalog/app-catalog.ts";
import { connectorsOf } from "#shared/runtime/apps/connections/connectors.ts";
import {
  type CustomizeSection,
  CustomizeStore,
} from "#shared/runtime/apps/customize/customize-store.ts";
import { PageDescription } from "../../components/page/page-text.ts";
import { useShortcuts } from "../../components/shortcut/use-shortcut.ts";
import { SimpleTooltip } from "../../components/tooltip/simple-tooltip.tsx";
import { runtime } from "../../runtime.ts";
import { AppCatalog } from "./apps/app-catalog.tsx";
import { AppDetail } from "./apps/app-detail.tsx";
import { AppsInfoLink } from "./apps/apps-info.tsx";
import { ConnectorCatalog } from "./connections/connector-catalog.tsx";
import { ConnectorDetail } from "./connections/connector-detail.tsx";
import { ConnectorCredentialsDialog } from "./connections/credentials-dialog.tsx";
import { PanelPage } from "./panel-page.tsx";
import { SkillsCatalog } from "./skills/skills-catalog.tsx";

/**
 * The style matches aria-current by its presence, whatever its value. That is why SectionTitles
 * passes undefined for the other sections: React would write false out as an attribute, and every
 * title would look active.
 */
const SectionTitle = styled.button`
  padding: 0;
  border: 0;
  outline: none;
  background: transparent;
  color: var(--text-muted);
  font-size: 18px;
  font-weight: 600;
  letter-spacing: -0.2px;

  &:hover,
  &[aria-current] {
    color: var(--text-primary);
  }
`;

interface Section {
  title: ReturnType<typeof msg>;
  subtitle: ReturnType<typeof msg>;
  Body: ComponentType;
}

/**
 * The Record type makes a new CustomizeSection fail to compile until it has an entry here. The
 * texts are descriptors, translated at render.
 */
const sections: Record<CustomizeSection, Section> = {
  connections: {
    title: msg`Integrations`,
    subtitle: msg`Connect and manage the tools your AI can use.`,
    Body: ConnectorCatalog,
  },
  apps: {
    title: msg`Apps`,
    subtitle: msg`Install apps for your AI, or build your own tools and websites.`,
    Body: AppCatalog,
  },
  skills: {
    title: msg`Skills`,
    subtitle: msg`Reusable capabilities that extend your AI.`,
    Body: SkillsCatalog,
  },
};

/** The page "Customize", in place of the panes. */
export const CustomizePanel = observer(function CustomizePanel() {
  const { customize } = runtime;
  // Tab is taken for the sections here, so the section titles are kept out of the tab order with
  // tabIndex -1.
  useShortcuts(
    {
      tab: { name: t`Switch section`, handler: () => customize.cycleSection(1) },
      "shift+tab": {
        name: t`Switch section (reverse)`,
        handler: () => customize.cycleSection(-1),
      },
    },
    { global: true },
  );

  return (
    <>
      <Content />
      <ConnectorCredentialsDialog />
    </>
  );
});

const Content = observer(function Content() {
  const { activeSection } = runtime.customize;
  const connector = connectorsOf(runtime).selectedItem;
  // A selection counts only while its own section is active. A connector selected while "apps" is
  // active therefore doesn't cover the apps.
  if (activeSection === "connections" && connector) return <ConnectorDetail item={connector} />;
  const app = catalogOf(runtime).selectedApp;
  if (activeSection === "apps" && app) {
    return app.isConnector ? <ConnectorInstead id={app.catalogId} /> : <AppDetail app={app} />;
  }

  const { subtitle, Body } = sections[activeSection];
  return (
    <PanelPage head={<SectionTitles />}>
      <PageDescription>
        {translate(subtitle)} {activeSection === "apps" && <AppsInfoLink />}
      </PageDescription>
      <Body />
    </PanelPage>
  );
});

/** A link may name a connector as if it were an app, which nobody could install. */
function ConnectorInstead({ id }: { id: string }) {
  // The stores must not change during a render, so the switch waits for the layout effect, which
  // runs before the browser paints. The app's detail is closed too: if it stayed selected, the
  // next visit to "apps" would mount this component and send the user away again.
  useLayoutEffect(() => {
    runtime.apps.closeDetail();
    runtime.connections.openDetail(id);
  }, [id]);
  return null;
}

const SectionTitles = observer(function SectionTitles() {
  const { customize } = runtime;
  return CustomizeStore.tabs.map((section) => (
    <SimpleTooltip key={section} content={t`Press Tab to switch`} side="bottom">
      <SectionTitle
        type="button"
        tabIndex={-1}
        aria-current={section === customize.activeSection || undefined}
        onClick={() => customize.setSection(section)}
      >
        {translate(sections[section].title)}
      </SectionTitle>
    </SimpleTooltip>
  ));
});

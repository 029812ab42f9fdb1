/*
 * Shows the sections that `deviceSections` builds from the runtime as trees inside the form layout
 * of the gate. The sections bring their labels and the actions that end an item; this component
 * adds only the icons and the text for an empty device.
 */
import { t } from "@lingui/core/macro";
import { BrowserIcon } from "@phosphor-icons/react/Browser";
import { MonitorIcon } from "@phosphor-icons/react/Monitor";
import { TerminalIcon } from "@phosphor-icons/react/Terminal";
import { observer } from "mobx-react-lite";
import type { ReactNode } from "react";
import styled from "styled-components";
import { AuthFormHeader } from "../../components/forms/auth-form-header.tsx";
import { AuthFormLayout } from "../../components/forms/auth-form-parts.ts";
import { TreeSection } from "../../components/tree/section/tree-section.tsx";
import { TreeEmptyState } from "../../components/tree/tree-panel.tsx";
import { runtime } from "../../runtime.ts";
import { deviceSections } from "./device-sections.ts";

/**
 * Scrolls within itself once it is higher than 400px, so the header stays in view.
 */
const List = styled.div`
  max-height: 400px;
  margin: -8px;
  overflow-y: auto;
`;

/**
 * The keys must match the section ids in `deviceSections`; an id that is missing here leaves its
 * items without an icon.
 */
const icons: Record<string, ReactNode> = {
  "device-terminals": <TerminalIcon size={14} />,
  "device-desktops": <MonitorIcon size={14} />,
  "device-browser": <BrowserIcon size={14} />,
};

/** Lists and ends what runs on this device. */
export const DevicePicker = observer(function DevicePicker() {
  // Built anew at each render, inside the observer, so the list follows what starts and ends.
  const sections = deviceSections(runtime);
  return (
    <AuthFormLayout>
      <AuthFormHeader title={t`Device sessions`} />
      <List>
        {sections.map(({ id, title, items }) => (
          <TreeSection
            key={id}
            id={id}
            title={title}
            items={items.map((item) => ({ ...item, icon: icons[id] }))}
          />
        ))}
        {sections.length === 0 && (
          <TreeEmptyState>{t`No active sessions on this device`}</TreeEmptyState>
        )}
      </List>
    </AuthFormLayout>
  );
});

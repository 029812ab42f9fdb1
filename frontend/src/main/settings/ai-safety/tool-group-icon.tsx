/*
 * Finds the icon for a tool by way of its group, so tools of one group look alike. The slot around
 * the icon is exported too, so that a row without a tool can put another icon in the same place.
 */
import { BookIcon } from "@phosphor-icons/react/Book";
import { BrowserIcon } from "@phosphor-icons/react/Browser";
import { ClockIcon } from "@phosphor-icons/react/Clock";
import { DatabaseIcon } from "@phosphor-icons/react/Database";
import { DesktopIcon } from "@phosphor-icons/react/Desktop";
import { FolderIcon } from "@phosphor-icons/react/Folder";
import { GitBranchIcon } from "@phosphor-icons/react/GitBranch";
import { GlobeIcon } from "@phosphor-icons/react/Globe";
import { HeartIcon } from "@phosphor-icons/react/Heart";
import { KeyIcon } from "@phosphor-icons/react/Key";
import { LayoutIcon } from "@phosphor-icons/react/Layout";
import { ShieldIcon } from "@phosphor-icons/react/Shield";
import { SparkleIcon } from "@phosphor-icons/react/Sparkle";
import { SquaresFourIcon } from "@phosphor-icons/react/SquaresFour";
import { TerminalIcon } from "@phosphor-icons/react/Terminal";
import { WrenchIcon } from "@phosphor-icons/react/Wrench";
import type { ReactNode } from "react";
import styled from "styled-components";
import { type ToolGroup, toolGroupOf } from "#shared/types/tool-vocabulary.ts";

/**
 * The Record type demands an icon for each ToolGroup, so a new group doesn't compile until it has
 * one here. The elements are made once and shared by the rows, which works because React elements
 * don't change.
 */
const icons: Record<ToolGroup, ReactNode> = {
  files: <FolderIcon size={16} />,
  terminal: <TerminalIcon size={16} />,
  browser: <BrowserIcon size={16} />,
  desktop: <DesktopIcon size={16} />,
  apps: <SquaresFourIcon size={16} />,
  databases: <DatabaseIcon size={16} />,
  git: <GitBranchIcon size={16} />,
  web: <GlobeIcon size={16} />,
  secrets: <KeyIcon size={16} />,
  knowledge: <BookIcon size={16} />,
  ui: <LayoutIcon size={16} />,
  ai: <SparkleIcon size={16} />,
  automations: <ClockIcon size={16} />,
  safety: <ShieldIcon size={16} />,
  health: <HeartIcon size={16} />,
};

export const IconSlot = styled.span`
  display: flex;
  flex: none;
  color: var(--text-secondary);
`;

export function ToolGroupIcon({ toolId }: { toolId: string }) {
  // A tool id without a group gets the wrench, so the slot isn't left empty.
  const group = toolGroupOf(toolId);
  return <IconSlot>{group ? icons[group] : <WrenchIcon size={16} />}</IconSlot>;
}

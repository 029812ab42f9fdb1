/*
 * Turns the icon names carried by row data into React elements, and supplies the dot that other
 * sections colour for themselves.
 */
import { BrowserIcon } from "@phosphor-icons/react/Browser";
import { CaretDownIcon } from "@phosphor-icons/react/CaretDown";
import { CaretRightIcon } from "@phosphor-icons/react/CaretRight";
import { MonitorIcon } from "@phosphor-icons/react/Monitor";
import { PackageIcon } from "@phosphor-icons/react/Package";
import { PlusIcon } from "@phosphor-icons/react/Plus";
import { TerminalIcon } from "@phosphor-icons/react/Terminal";
import type { ReactElement } from "react";
import styled from "styled-components";

/** How something stands, by its colour. */
export const TreeDot = styled.span`
  width: 6px;
  height: 6px;
  border-radius: 50%;
  forced-color-adjust: none;
`;

/**
 * The elements are built once, when the module loads, and shared by the rows that name them, which
 * works because React elements are immutable.
 */
const icons = new Map<string, ReactElement>(
  Object.entries({
    "active-dot": <TreeDot style={{ background: "var(--success)" }} />,
    "status-dot": <TreeDot style={{ background: "var(--text-muted)" }} />,
    browser: <BrowserIcon size={14} />,
    monitor: <MonitorIcon size={14} />,
    package: <PackageIcon size={14} weight="fill" />,
    plus: <PlusIcon size={12} />,
    "caret-down": <CaretDownIcon size={11} weight="fill" />,
    "caret-right": <CaretRightIcon size={11} weight="fill" />,
  }),
);

/** The icon that a row of a computer's tree names. */
export function computerTreeIcon(name: string): ReactElement {
  // A name that is not in the map, even a misspelt one, gives the terminal icon rather than an
  // error or a gap.
  return icons.get(name) ?? <TerminalIcon size={14} />;
}

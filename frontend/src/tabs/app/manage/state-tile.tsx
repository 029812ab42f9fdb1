import type { ReactNode } from "react";
import styled from "styled-components";
import { ownValue } from "#shared/json.ts";
import { CardIcon } from "../../../components/page/card.ts";
import { StateDot } from "../../../components/status/state-dot.tsx";
import { raised, tint } from "../../../components/tokens/colors.ts";

const Tile = styled(CardIcon)`
  position: relative;
  margin: 0;
`;

const Badge = styled.span`
  position: absolute;
  top: -3px;
  right: -3px;
  display: flex;
  border: 2px solid ${raised("--card-bg")};
  border-radius: 50%;
`;

const colors = {
  running: "var(--success)",
  success: "var(--success)",
  starting: "var(--warning)",
  installing: "var(--warning)",
  stopping: "var(--warning)",
  error: "var(--error)",
};

/** Of a part of an app, or of one run of it. */
export function stateColor(state: string): string {
  return ownValue(colors, state) ?? "var(--text-muted)";
}

interface StateTileProps {
  /** The accent of the kind of part. */
  accent: "--blue" | "--orange";
  state: string;
  label: string;
  children: ReactNode;
}

/** The icon of a part of an app, with a dot that tells how it stands. */
export function StateTile({ accent, state, label, children }: StateTileProps) {
  return (
    <Tile style={{ background: tint(accent, 0.15), color: `var(${accent})` }}>
      {children}
      <Badge>
        <StateDot color={stateColor(state)} label={label} />
      </Badge>
    </Tile>
  );
}

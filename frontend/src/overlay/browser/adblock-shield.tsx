/*
 * Shows whether blocking is on for the site of a tab, how much was blocked, and a switch to change
 * it. There are three cases: a site with shields up, a site with shields down, and no site at all,
 * which has its own texts and neither count nor switch. The panel keeps no state: the switch sends
 * "toggleAllowlist", and its position changes only when a new value of on arrives.
 */
import { t } from "@lingui/core/macro";
import { ShieldIcon } from "@phosphor-icons/react/Shield";
import { ShieldCheckIcon } from "@phosphor-icons/react/ShieldCheck";
import styled from "styled-components";
import { SwitchButton, SwitchKnob } from "../../components/form/switches.tsx";
import { smoothCorners } from "../../components/tokens/corners.ts";
import { oneLine } from "../../components/tokens/one-line.ts";
import { fontSizes, spacing } from "../../components/tokens/sizes.ts";
import type { PopoverContentProps } from "../panel-content.ts";
import { PanelNote, PanelTitle } from "./panel-texts.ts";

export interface AdblockShieldFields {
  /**
   * Shown only with a site, as is the subtitle; otherwise fixed texts take their place.
   */
  hostname: string;
  subtitle: string;
  /** What was blocked in the tab. */
  count: number;
  on: boolean;
  /** False for an empty page. */
  hasSite: boolean;
  /** A colour. */
  accent: string;
}

const Panel = styled.div`
  width: 300px;
  max-width: calc(100vw - 16px);
  font-size: ${fontSizes.body}px;
`;

const Header = styled.header`
  display: flex;
  align-items: center;
  gap: ${spacing.lg}px;
  padding: ${spacing.lg}px;
`;

const Tile = styled.span`
  display: flex;
  flex: none;
  align-items: center;
  justify-content: center;
  width: 36px;
  height: 36px;
  background: var(--fill-subtle);
  color: var(--text-muted);
  ${smoothCorners("12px")}

  &[data-on] {
    color: var(--shield-accent);
  }
`;

const Texts = styled.div`
  flex: 1;
  min-width: 0;
`;

const Title = styled(PanelTitle)`
  ${oneLine}
`;

/**
 * Digits of equal width keep the number from jittering while it counts up.
 */
const Count = styled.span`
  color: var(--border-visible);
  font-size: 24px;
  font-weight: 600;
  font-variant-numeric: tabular-nums;

  &[data-on] {
    color: var(--shield-accent);
  }
`;

const Foot = styled.div`
  display: grid;
  gap: ${spacing.md}px;
  padding: ${spacing.lg}px;
  border-top: 1px solid var(--border);
`;

/**
 * Colours the switch by its aria-checked attribute, so the accent depends on SwitchButton setting
 * that to "true" when on.
 */
const SwitchRow = styled.div`
  display: flex;
  align-items: center;
  justify-content: space-between;
  gap: ${spacing.lg}px;
  color: var(--text-primary);

  [aria-checked="true"] {
    background: var(--shield-accent);
  }
`;

/** What was kept from the pages of a tab, and the switch that lets its site have it. */
export function AdblockShield(props: AdblockShieldFields & PopoverContentProps) {
  const { hasSite, on, accent } = props;
  // Set once on the panel and inherited by the tile, the count and the switch. The cast is needed
  // because React's style type knows no custom properties.
  const style = { "--shield-accent": accent } as object;
  // An empty page counts as up even if on is false, so it shows the ticked shield in the accent
  // colour and not a warning state.
  const isUp = on || !hasSite;
  // The styles match data-on by its presence, and React would write false as data-on="false",
  // which matches too. Turning false into undefined leaves the attribute out.
  return (
    <Panel style={style}>
      <Header>
        <Tile data-on={isUp || undefined}>
          {isUp ? <ShieldCheckIcon size={20} /> : <ShieldIcon size={20} />}
        </Tile>
        <Texts>
          <Title>{hasSite ? props.hostname : t`Shields ready`}</Title>
          <PanelNote>{hasSite ? props.subtitle : t`No site open yet`}</PanelNote>
        </Texts>
        {hasSite && <Count data-on={on || undefined}>{props.count}</Count>}
      </Header>
      <Foot>
        {hasSite && (
          <SwitchRow>
            {on ? t`Shields up for this site` : t`Shields down for this site`}
            <SwitchButton
              on={on}
              aria-label={t`Toggle shields`}
              onClick={() => props.onAction({ type: "toggleAllowlist" })}
            >
              <SwitchKnob />
            </SwitchButton>
          </SwitchRow>
        )}
        <PanelNote>
          {hasSite ? noteFor(on) : t`Ads and trackers will be blocked once you visit a site.`}
        </PanelNote>
      </Foot>
    </Panel>
  );
}

/**
 * Asked only when there is a site; the empty page has its own note.
 */
function noteFor(isOn: boolean): string {
  return isOn
    ? t`If this site seems broken, try turning shields down.`
    : t`Ads and trackers are not being blocked on this site.`;
}

/*
 * Lists sessions that run in the background, with a button in each row to open the session and
 * another to end it. Both send an action with the resourceId of the row, but only opening also
 * calls onSelect. The list is drawn straight from resources, so an ended session stays visible
 * until its opener passes a list without it.
 */
import { plural, t } from "@lingui/core/macro";
import { GlobeIcon } from "@phosphor-icons/react/Globe";
import { TerminalIcon } from "@phosphor-icons/react/Terminal";
import { XIcon } from "@phosphor-icons/react/X";
import styled from "styled-components";
import type { PaneBackgroundResource } from "#shared/runtime/workspace/panes/background-resources.ts";
import { IconButton } from "../../components/button/icon-button.tsx";
import { Favicon } from "../../components/icon/favicon.tsx";
import { smoothCorners } from "../../components/tokens/corners.ts";
import { oneLine } from "../../components/tokens/one-line.ts";
import { fontSizes, spacing } from "../../components/tokens/sizes.ts";
import { Tooltip } from "../../components/tooltip/tooltip.tsx";
import type { PopoverContentProps } from "../panel-content.ts";
import { PanelTitle } from "./panel-texts.ts";
import { pressProps } from "./press-props.ts";

/**
 * Just the fields a row draws or sends, so that an opener need not hand over the whole resource.
 */
export type BackgroundTabRow = Pick<
  PaneBackgroundResource,
  "resourceId" | "kind" | "title" | "subtitle" | "url" | "favicon"
>;

export type BackgroundTabsAction = { type: "open" | "kill"; resourceId: string };

/**
 * Never higher than the room Radix reports for the popover. When that is short, the title keeps
 * its height and the rows give way.
 */
const Panel = styled.div`
  display: flex;
  flex-direction: column;
  width: 320px;
  max-height: min(520px, var(--radix-popover-content-available-height));
`;

const Title = styled(PanelTitle)`
  flex: none;
  padding: ${spacing.lg}px ${spacing.xl}px ${spacing.md}px;
`;

/**
 * A flex child does not shrink below its content by default. The zero min-height allows it, so
 * that the rows scroll inside the panel and are not cut off.
 */
const Rows = styled.ul`
  min-height: 0;
  max-height: 472px;
  margin: 0;
  padding: 0 ${spacing.field}px ${spacing.field}px;
  overflow-y: auto;
  list-style: none;
`;

/**
 * Also lights up while a button inside has the focus. Opener removes its own outline, so this
 * background is what shows keyboard users where they are.
 */
const Row = styled.li`
  display: flex;
  align-items: center;
  gap: ${spacing.sm}px;
  padding-right: ${spacing.sm}px;
  ${smoothCorners("var(--radius-lg)")}

  &:hover,
  &:focus-within {
    background: var(--fill-hover);
  }
`;

const Opener = styled.button`
  display: flex;
  flex: 1;
  align-items: center;
  gap: ${spacing.lg}px;
  min-width: 0;
  padding: ${spacing.md}px;
  border: 0;
  outline: none;
  background: none;
  color: var(--text-primary);
  font: inherit;
  font-size: ${fontSizes.body}px;
  text-align: left;

  svg {
    flex: none;
    color: var(--text-secondary);
  }
`;

/**
 * The zero min-width lets long titles be cut to one line and keeps the end button in view.
 */
const Texts = styled.span`
  display: grid;
  min-width: 0;

  span,
  small {
    ${oneLine}
  }

  small {
    color: var(--text-muted);
    font-size: ${fontSizes.small}px;
  }
`;

interface BackgroundTabsProps extends PopoverContentProps {
  resources: readonly BackgroundTabRow[];
}

/** What runs without a tab, to be shown again or ended. */
export function BackgroundTabs({ resources, onAction, onSelect }: BackgroundTabsProps) {
  // The narrower type makes the compiler check each action sent below against
  // BackgroundTabsAction.
  const send: (action: BackgroundTabsAction) => void = onAction;
  const count = resources.length;
  // A terminal gets its own icon, a browser page its favicon, and a browser session without a url
  // the globe. An empty title is replaced by "Untitled" as well as a missing one.
  return (
    <Panel>
      <Title>
        {plural(count, { one: "# background session", other: "# background sessions" })}
      </Title>
      <Rows>
        {resources.map(({ resourceId, kind, title, subtitle, url, favicon }) => (
          <Row key={resourceId}>
            <Opener
              type="button"
              {...pressProps(() => {
                // The action goes out before onSelect, so the opener knows which session was
                // chosen by the time it hears of the selection.
                send({ type: "open", resourceId });
                onSelect();
              })}
            >
              {kind === "terminal" && <TerminalIcon size={18} />}
              {kind === "browser" && url && <Favicon url={url} faviconUrl={favicon} size={18} />}
              {kind === "browser" && !url && <GlobeIcon size={18} />}
              <Texts>
                <span>{title || t`Untitled`}</span>
                <small>{subtitle}</small>
              </Texts>
            </Opener>
            <Tooltip content={t`End session`} side="left">
              <IconButton
                $variant="plain"
                $size="sm"
                aria-label={t`End session`}
                {...pressProps(() => send({ type: "kill", resourceId }))}
              >
                <XIcon size={12} />
              </IconButton>
            </Tooltip>
          </Row>
        ))}
      </Rows>
    </Panel>
  );
}

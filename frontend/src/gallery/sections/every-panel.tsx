/*
 * Shows a row for each registered panel content, with a button for each of its sample states. A
 * click opens that panel through the overlay client, anchored to the button. The panels answer
 * with events, and the listener set up on mount picks out those of the samples by their id prefix.
 * Closing is the only request it carries out.
 */
import type { MouseEvent } from "react";
import { useEffect } from "react";
import styled from "styled-components";
import { getOverlayClient } from "#shared/runtime/ground/overlay/overlay-client.ts";
import { type OverlayEvent, PanelContentKey, type PanelSpec } from "#shared/types/overlay.ts";
import { Button } from "../../components/button/button.tsx";
import { roundedRect } from "../../components/overlay/rounded-rect.ts";
import { getPanelContent } from "../../overlay/panel-content.ts";
import "../../overlay/register-contents.ts";
import type { PanelSample } from "../panel-samples/panel-sample.ts";
import { panelSamples } from "../panel-samples/panel-samples.ts";
import type { GallerySection } from "../section.tsx";

const idPrefix = "sample-of-";

/**
 * Worked out once, when the module loads. The contents import above runs before this line, as
 * imports do; a content registered later would not be listed.
 */
const registeredKeys = Object.values(PanelContentKey)
  .filter((key) => getPanelContent(key))
  .sort();

const Table = styled.dl`
  display: grid;
  grid-template-columns: auto minmax(0, 1fr);
  align-items: center;
  gap: 6px 16px;
  margin: 0;

  dd {
    display: flex;
    flex-wrap: wrap;
    gap: 6px;
    margin: 0;
  }
`;

function EveryPanel() {
  // The effect hands back what `onEvent` returns, so that React can unsubscribe on unmount;
  // without a client there is nothing to undo.
  useEffect(() => getOverlayClient()?.onEvent(closeWhenAsked), []);
  return (
    <Table>
      {registeredKeys.map((key) => (
        <div key={key} style={{ display: "contents" }}>
          <dt>{key}</dt>
          <dd>
            {Object.keys(panelSamples[key]?.states ?? {}).map((state) => (
              <Button
                key={state}
                aria-label={`${key}: ${state}`}
                onClick={(event) => open(key, state, event)}
              >
                {state}
              </Button>
            ))}
          </dd>
        </div>
      ))}
    </Table>
  );
}

/**
 * The cast holds because buttons are drawn only for keys that have a sample. The id leaves out the
 * state, so all states of one content share an id. It is set after the frame is spread, so no
 * frame can replace the prefix that `closeWhenAsked` looks for.
 */
function open(contentKey: PanelContentKey, state: string, { currentTarget }: MouseEvent) {
  const { frame, states } = panelSamples[contentKey] as PanelSample;
  void getOverlayClient()?.openPanel({
    ...frame,
    id: `${idPrefix}${contentKey}`,
    contentKey,
    contentProps: states[state],
    anchor: roundedRect(currentTarget),
  } as PanelSpec);
}

/** No opener stands behind a sample: whatever else is done in it only shows in the log. */
function closeWhenAsked(event: OverlayEvent) {
  // Events come from the whole overlay, so panels opened elsewhere have to be passed over here.
  if (event.type !== "panel:action" || !event.panelId.startsWith(idPrefix)) return;
  const asksToClose = ["cancel", "close", "discard-close", "dismiss"].includes(event.action.type);
  if (asksToClose) void getOverlayClient()?.closePanel(event.panelId);
}

export const section: GallerySection = { title: "Every panel", Content: EveryPanel };

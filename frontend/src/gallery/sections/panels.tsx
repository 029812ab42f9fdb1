/*
 * Tries out toasts and overlay panels, including panels whose content is broken. The toast form
 * hands its fields to runtime.toast, while the buttons ask the overlay client to open a dialog by
 * content key. While the section is mounted, the client's events are written to the gallery log,
 * apart from the ones logEvent leaves out.
 */
import { type FormEvent, useEffect } from "react";
import styled from "styled-components";
import { getOverlayClient } from "#shared/runtime/ground/overlay/overlay-client.ts";
import { makePanelId } from "#shared/runtime/ground/overlay/panel-id.ts";
import type { ToastType } from "#shared/runtime/ground/toasts/toast-store.ts";
import type { OverlayEvent, PanelContentKey } from "#shared/types/overlay.ts";
import { Button } from "../../components/button/button.tsx";
import { TextInput } from "../../components/field/text-input.ts";
import { registerPanelContent } from "../../overlay/panel-content.ts";
import { runtime } from "../../runtime.ts";
import { gallery } from "../gallery-state.ts";
import { type GallerySection, Sample } from "../section.tsx";

const toastTypes: ToastType[] = ["info", "success", "error", "undo"];

const throwingKey = "gallery-throwing" as PanelContentKey;
/**
 * Unlike throwingKey, this one is not registered here, so its dialog shows what happens to a key
 * without content.
 */
const unknownKey = "gallery-unknown" as PanelContentKey;

// Runs when the module loads, before a button can ask for the key. The error comes when the
// content function is called, not on registering it.
registerPanelContent(throwingKey, () => {
  throw new Error("This content always fails");
});

const ToastForm = styled.form`
  display: flex;
  align-items: end;
  gap: 12px;

  label {
    display: grid;
    gap: 4px;
  }

  select {
    height: 28px;
  }
`;

function Panels() {
  // The value returned by onEvent becomes the effect's cleanup, which ends the logging on unmount.
  // Without an overlay client it is undefined, and there is nothing to clean up.
  useEffect(() => getOverlayClient()?.onEvent(logEvent), []);
  return (
    <>
      <ToastSample />
      <Sample name="Broken">
        <Button onClick={() => openDialog(throwingKey)}>Content throws</Button>
        <Button onClick={() => openDialog(unknownKey)}>Unknown content</Button>
      </Sample>
    </>
  );
}

function ToastSample() {
  const show = (event: FormEvent<HTMLFormElement>) => {
    // Keeps the browser from submitting the form itself, which would load the page anew.
    event.preventDefault();
    // The inputs keep their own values and are read by their name attributes, so a renamed field
    // must be renamed here too.
    const fields = new FormData(event.currentTarget);
    // An option without a value attribute submits its text, so this is one of toastTypes.
    const type = fields.get("type") as ToastType;
    // Form values are text: "3000" becomes 3000, and a cleared duration becomes 0. An undo handler
    // is passed for the "undo" type alone.
    runtime.toast.custom({
      type,
      message: String(fields.get("message")),
      duration: Number(fields.get("duration")),
      onUndo: type === "undo" ? () => gallery.writeLine("toast undo") : undefined,
    });
  };
  return (
    <Sample name="Toast">
      <ToastForm onSubmit={show}>
        <label>
          Type
          <select name="type">
            {toastTypes.map((type) => (
              <option key={type}>{type}</option>
            ))}
          </select>
        </label>
        <label htmlFor="toast-message">
          Message{" "}
          <TextInput
            id="toast-message"
            name="message"
            defaultValue="The file was saved"
            $size="sm"
          />
        </label>
        <label htmlFor="toast-duration">
          Duration{" "}
          <TextInput
            id="toast-duration"
            name="duration"
            type="number"
            defaultValue="3000"
            $size="sm"
          />
        </label>
        <Button type="submit">Show</Button>
      </ToastForm>
    </Sample>
  );
}

/**
 * Both buttons use the same panel id. Without an overlay client the call does nothing, and "void"
 * marks the result as deliberately not awaited.
 */
function openDialog(contentKey: PanelContentKey) {
  void getOverlayClient()?.openPanel({
    id: makePanelId("broken"),
    kind: "modal",
    contentKey,
    locked: true,
  });
}

function logEvent(event: OverlayEvent) {
  // Sizes change with every frame of a motion.
  if (event.type === "panel:layout" || event.type === "overlay:ready") return;
  // Closing and actions are logged with their detail; other events have just their type written.
  if (event.type === "panel:close") gallery.writeLine(`panel:close ${event.reason}`);
  else if (event.type === "panel:action") gallery.writeLine(`panel:action ${event.action.type}`);
  else gallery.writeLine(event.type);
}

export const section: GallerySection = { title: "Panels", Content: Panels };

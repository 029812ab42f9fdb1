/*
 * Collects the dialogs: overlay dialogs that can stack, a confirmation built from a form, modals
 * inside the page, and the select in its variants. Overlay dialogs are not given their content as
 * children. They name it by a key, pass plain props, and hear back through onAction, so the
 * content for dialogKey has to be registered before one opens; this happens at module load. The
 * in-page modals take ordinary children instead. MonthSelect is used in both kinds, to show a menu
 * opening on top of a dialog.
 */
import { FlowerIcon } from "@phosphor-icons/react/Flower";
import { type FormEvent, type ReactNode, useState } from "react";
import styled from "styled-components";
import { PanelContentKey } from "#shared/types/overlay.ts";
import { Button } from "../../components/button/button.tsx";
import { TextInput } from "../../components/field/text-input.ts";
import { Modal, type ModalProps } from "../../components/modal/modal.tsx";
import { ModalBody, ModalHeader } from "../../components/modal/modal-header.tsx";
import { OverlayModal } from "../../components/overlay/overlay-modal.tsx";
import { Select } from "../../components/select/select.tsx";
import type { ConfirmDialogFields } from "../../overlay/dialogs/confirm-dialog.tsx";
import { type PanelContentProps, registerPanelContent } from "../../overlay/panel-content.ts";
import { gallery } from "../gallery-state.ts";
import { type GallerySection, Sample } from "../section.tsx";

const months =
  "January February March April May June July August September October November December";

/**
 * Special cases by position, counted from 0: March has a subtitle, April an icon, and February and
 * December are disabled. A disabled entry thus sits both between enabled ones and at the very end,
 * the two spots where moving by keyboard has to skip or stop.
 */
const options = months.split(" ").map((label, index) => ({
  value: label.toLowerCase(),
  label,
  subtitle: index === 2 ? "The third one" : undefined,
  icon: index === 3 ? <FlowerIcon size={14} /> : undefined,
  disabled: index === 1 || index === 11,
}));

const Fields = styled.div`
  display: grid;
  gap: 12px;
`;

/**
 * The registration below and both OverlayModals in DialogSample must use this same key, since it
 * is their only link to the content.
 */
const dialogKey = "gallery-dialog" as PanelContentKey;

// The title arrives by way of contentProps, while onAction and onDismiss come with
// PanelContentProps. The body cannot open the second dialog itself; it reports an action, and the
// sample that owns the state reacts.
registerPanelContent(
  dialogKey,
  function GalleryDialog({ title, onAction, onDismiss }: PanelContentProps & { title: string }) {
    return (
      <>
        <ModalHeader title={title} onClose={onDismiss} />
        <ModalBody>
          <Fields>
            <TextInput aria-label="Text" placeholder="Text" />
            <MonthSelect />
            <Button onClick={() => onAction({ type: "open-second" })}>Second dialog</Button>
          </Fields>
        </ModalBody>
      </>
    );
  },
);

/**
 * The given props are spread last, so a sample can replace any default, value and onChange
 * included. The empty initial value matches no option, which leaves the placeholder to be shown.
 */
function MonthSelect(props: Partial<Parameters<typeof Select>[0]>) {
  const [value, setValue] = useState("");
  const onChange = (chosen: string) => {
    setValue(chosen);
    gallery.writeLine(`select: ${chosen}`);
  };
  return (
    <Select
      aria-label="Month"
      placeholder="Month"
      options={options}
      value={value}
      onChange={onChange}
      {...props}
    />
  );
}

function Dialogs() {
  return (
    <>
      <Sample name="Dialog">
        <DialogSample />
      </Sample>
      <Sample name="Confirm">
        <ConfirmSample />
      </Sample>
      <Sample name="Modal">
        <InPageModal label="In the page" />
        <InPageModal label="Top right, glass" placement="top-right" surface="glass" />
        <InPageModal label="Not dimmed, in a stage" dimBackground={false} stageHeight={440} />
        <InPageModal label="Pinned at the top" pinTop />
      </Sample>
      <Sample name="Select">
        <div style={{ width: 200 }}>
          <MonthSelect />
        </div>
        <div style={{ width: 200 }}>
          <MonthSelect variant="outline" prefix="In" tooltip="With a prefix" />
        </div>
        <MonthSelect inline searchThreshold={20} />
        <div style={{ width: 200 }}>
          <MonthSelect disabled />
        </div>
      </Sample>
    </>
  );
}

function DialogSample() {
  // One number describes the stack: 0 is closed, 1 shows the first dialog, 2 shows both, so the
  // second can never be open alone. Closing the first sets 0 and takes the second along. Closing
  // the second uses Math.min(count, 1): 2 becomes 1, while a 0 stays 0, so a close that arrives
  // late does not bring the first dialog back.
  const [openCount, setOpenCount] = useState(0);
  return (
    <>
      <Button onClick={() => setOpenCount(1)}>Dialog</Button>
      <OverlayModal
        open={openCount > 0}
        onOpenChange={() => setOpenCount(0)}
        contentKey={dialogKey}
        contentProps={{ title: "First dialog" }}
        onAction={() => setOpenCount(2)}
      />
      <OverlayModal
        open={openCount > 1}
        onOpenChange={() => setOpenCount((count) => Math.min(count, 1))}
        contentKey={dialogKey}
        contentProps={{ title: "Second dialog" }}
        maxWidth={360}
      />
    </>
  );
}

const ConfirmForm = styled.form`
  display: grid;
  grid-template-columns: repeat(4, auto);
  align-items: center;
  gap: 8px 16px;

  label {
    display: flex;
    align-items: center;
    gap: 8px;
  }
`;

/**
 * The keys become the names of the inputs, and readConfirmFields looks the values up by those
 * names, so a key renamed here has to be renamed there. The same goes for the flags below.
 */
const textFields = {
  title: "Delete the folder?",
  description: "It goes with everything in it.",
  confirmLabel: "Delete",
  cancelLabel: "",
  secondaryLabel: "",
  confirmMatch: "",
  holdSeconds: "",
};

const flags = ["danger", "hideCancel", "loading"] as const;

function ConfirmSample() {
  // Null means that no dialog is open. Otherwise this is a snapshot taken at submit, so changing
  // the form afterwards does not alter an open dialog.
  const [fields, setFields] = useState<ConfirmDialogFields | null>(null);
  const [isWorking, setWorking] = useState(false);
  const [fails, setFails] = useState(false);

  const open = (event: FormEvent<HTMLFormElement>) => {
    event.preventDefault();
    setFields(readConfirmFields(new FormData(event.currentTarget)));
  };
  // Every answer closes the dialog, except a confirmation while "Fails" is ticked. That one leaves
  // the fields in place and plays a failing operation: two seconds of work, then a line in the
  // log, with the dialog still open for another try.
  const answer = (type: string) => {
    gallery.writeLine(`confirm: ${type}`);
    if (type !== "confirm" || !fails) {
      setFields(null);
      return;
    }
    setWorking(true);
    setTimeout(() => {
      setWorking(false);
      gallery.writeLine("confirm: failed");
    }, 2000);
  };
  // Busy for one of two reasons: the simulated work is running, or "loading" was ticked in the
  // form. The second does not end by itself, as nothing changes the flag in the snapshot.
  const isBusy = isWorking || fields?.loading === true;

  return (
    <ConfirmForm onSubmit={open}>
      {Object.entries(textFields).map(([name, value]) => (
        <label key={name} htmlFor={`confirm-${name}`}>
          {name}
          <TextInput id={`confirm-${name}`} name={name} defaultValue={value} $size="sm" />
        </label>
      ))}
      <label>
        autoFocus
        <select name="autoFocus">
          {["cancel", "secondary", "confirm", "input"].map((target) => (
            <option key={target}>{target}</option>
          ))}
        </select>
      </label>
      {flags.map((name) => (
        <label key={name}>
          <input type="checkbox" name={name} />
          {name}
        </label>
      ))}
      <label>
        <input type="checkbox" checked={fails} onChange={() => setFails(!fails)} />
        Fails
      </label>
      <Button type="submit">Confirm</Button>
      <OverlayModal
        open={fields !== null}
        onOpenChange={() => setFields(null)}
        contentKey={PanelContentKey.ConfirmDialog}
        contentProps={{ ...fields, loading: isBusy }}
        // Else Escape would take the dialog away, and a failure had nowhere to show.
        locked={isBusy}
        maxWidth={440}
        onAction={(action) => answer(action.type)}
      />
    </ConfirmForm>
  );
}

function readConfirmFields(form: FormData): ConfirmDialogFields {
  // A missing field and an empty one both become undefined, so an empty label counts as not given
  // instead of as a blank text. For holdSeconds the fallback gives 0, "2" gives 2, and text that
  // is no number gives NaN.
  const text = (name: string) => String(form.get(name) ?? "") || undefined;
  // The flags are read with has because a form leaves an unticked checkbox out of its data
  // altogether; the value of a ticked one does not matter.
  return {
    title: text("title") ?? "",
    description: text("description"),
    confirmLabel: text("confirmLabel"),
    cancelLabel: text("cancelLabel"),
    secondaryLabel: text("secondaryLabel"),
    confirmMatch: text("confirmMatch"),
    holdSeconds: Number(text("holdSeconds") ?? 0),
    autoFocus: text("autoFocus") as ConfirmDialogFields["autoFocus"],
    danger: form.has("danger"),
    hideCancel: form.has("hideCancel"),
    loading: form.has("loading"),
  };
}

/**
 * Takes any props of Modal besides the label and passes them on, but sets onClose after them, so
 * closing always goes through the state here. The modal is mounted only while open, so a month
 * chosen inside it is gone after closing.
 */
function InPageModal({ label, ...modal }: { label: string } & Partial<ModalProps>): ReactNode {
  const [isOpen, setOpen] = useState(false);
  // Kept outside the modal, so the added height is still there when it opens again. Each click
  // adds 10 lines of 20 pixels, thus 200 pixels, until the content outgrows the window and the
  // scrolling can be seen.
  const [lineCount, setLineCount] = useState(0);
  const close = () => setOpen(false);
  return (
    <>
      <Button onClick={() => setOpen(true)}>{label}</Button>
      {isOpen && (
        <Modal {...modal} onClose={close}>
          <ModalHeader variant="floating" leading={label} onClose={close} />
          <ModalBody>
            <Fields style={{ marginTop: 32 }}>
              <TextInput aria-label="Text" placeholder="Text" />
              <MonthSelect useBrowserOverlay={false} />
              <Button onClick={() => setLineCount(lineCount + 10)}>Ten more lines</Button>
              <div style={{ height: lineCount * 20 }} />
            </Fields>
          </ModalBody>
        </Modal>
      )}
    </>
  );
}

export const section: GallerySection = { title: "Dialogs", Content: Dialogs };

/*
 * Puts a panel's content into a modal laid out by its spec. Closing by the modal itself and by the
 * content takes the same path to the open panels.
 */
import type { ModalPanel } from "#shared/types/overlay.ts";
import { Modal } from "../../components/modal/modal.tsx";
import { contentCallbacks, type FrameProps } from "./frame-props.ts";

export function ModalPanelFrame({ spec, panels, Content }: FrameProps<ModalPanel>) {
  const callbacks = contentCallbacks(spec, panels);

  // The callbacks and the guard come after the content's own props, so props of the same name
  // can't replace them.
  return (
    <Modal
      onClose={callbacks.onDismiss}
      maxWidth={spec.maxWidth}
      stageHeight={spec.stageHeight}
      dimBackground={spec.dimBackground}
      pinTop={spec.pinTop}
      placement={spec.placement}
      overflow={spec.overflow}
      surface={spec.surface}
      zIndex={spec.zIndex}
      focusOnOpen={spec.focusOnOpen}
    >
      <Content
        {...spec.contentProps}
        {...callbacks}
        guardDismissal={(ask: () => void) => panels.guard(spec.id, ask)}
      />
    </Modal>
  );
}

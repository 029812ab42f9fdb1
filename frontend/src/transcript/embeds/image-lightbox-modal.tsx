import { t } from "@lingui/core/macro";
import { PanelContentKey } from "#shared/types/overlay.ts";
import { OverlayModal } from "../../components/overlay/overlay-modal.tsx";

interface ImageLightboxModalProps {
  src: string;
  alt?: string;
  onClose(): void;
}

/** Shows a picture large for as long as it is drawn. */
export function ImageLightboxModal({ src, alt, onClose }: ImageLightboxModalProps) {
  return (
    <OverlayModal
      open
      contentKey={PanelContentKey.ImageLightbox}
      contentProps={{ src, alt: alt || t`Preview` }}
      maxWidth={1200}
      overflow="visible"
      zIndex={1100}
      onOpenChange={(open) => open || onClose()}
      onAction={({ type }) => type === "close" && onClose()}
    />
  );
}

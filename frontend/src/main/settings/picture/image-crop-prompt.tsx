/*
 * Lets the user crop a picture in an overlay and hands the result on as a blob. The picture goes
 * in under an object URL and comes back as a data URL, which is turned into a blob before saving.
 */
import { useEffect, useState } from "react";
import { type PanelAction, PanelContentKey } from "#shared/types/overlay.ts";
import { OverlayModal } from "../../../components/overlay/overlay-modal.tsx";

interface ImageCropPromptProps {
  picture: Blob;
  title: string;
  cropShape: "round" | "rect";
  /** The dialog stays until it is done. */
  onSave(picture: Blob): Promise<void>;
  onClose(): void;
}

/** Has the user choose a part of a picture, for as long as it is mounted. */
export function ImageCropPrompt(props: ImageCropPromptProps) {
  const { picture, title, cropShape, onSave, onClose } = props;
  const [imageUrl, setImageUrl] = useState<string | null>(null);
  const [isSaving, setSaving] = useState(false);
  // The URL exists only after the first draw, hence the null until then. It keeps the picture in
  // memory until revoked, which happens on unmount or when another picture comes.
  useEffect(() => {
    const url = URL.createObjectURL(picture);
    setImageUrl(url);
    return () => URL.revokeObjectURL(url);
  }, [picture]);

  const onAction = async ({ type, dataUrl }: PanelAction) => {
    if (type === "crop") {
      setSaving(true);
      // Fetching a data URL decodes it without a request to a server.
      await onSave(await (await fetch(String(dataUrl))).blob());
    }
    onClose();
  };
  return (
    <OverlayModal
      open={imageUrl !== null}
      contentKey={PanelContentKey.ImageCrop}
      contentProps={{ title, imageUrl, cropShape }}
      maxWidth={420}
      locked={isSaving}
      onAction={(action) => void onAction(action)}
      onOpenChange={onClose}
    />
  );
}

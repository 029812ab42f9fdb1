import { t } from "@lingui/core/macro";
import { useEffect, useRef, useState } from "react";
import Cropper from "react-easy-crop";
import styled from "styled-components";
import { Button, PrimaryButton } from "../../components/button/button.tsx";
import { ModalBody, ModalHeader } from "../../components/modal/modal-header.tsx";
import { fontSizes, spacing } from "../../components/tokens/sizes.ts";
import { DialogButtons } from "../dialogs/dialog-buttons.ts";
import type { PanelContentProps } from "../panel-content.ts";
import { type CropArea, cropImageToDataUrl } from "./crop-image.ts";

const [minZoom, maxZoom] = [1, 3];

const Stage = styled.div`
  position: relative;
  flex: none;
  height: 280px;
  background: black;
`;

const ZoomRow = styled.label`
  display: flex;
  align-items: center;
  gap: ${spacing.lg}px;
  color: var(--text-secondary);
  font-size: ${fontSizes.small}px;

  input {
    flex: 1;
    accent-color: var(--accent);
  }
`;

interface ImageCropProps extends PanelContentProps {
  title: string;
  imageUrl: string;
  cropShape?: "round" | "rect";
}

/** Has the user choose a square of a picture. */
export function ImageCrop({ title, imageUrl, cropShape = "round", onAction }: ImageCropProps) {
  const [crop, setCrop] = useState({ x: 0, y: 0 });
  const [zoom, setZoom] = useState(minZoom);
  const [isSaving, setSaving] = useState(false);
  const area = useRef<CropArea>(null);
  const cropper = useRef<Cropper>(null);
  const stage = useRef<HTMLDivElement>(null);

  // The cropper measures what is on the screen, and a dialog grows a little while it opens.
  useEffect(() => {
    const motions = stage.current?.closest("[role=dialog]")?.getAnimations() ?? [];
    void Promise.allSettled(motions.map(({ finished }) => finished)).then(() =>
      cropper.current?.computeSizes(),
    );
  }, []);

  const close = () => onAction({ type: "close" });
  const save = async () => {
    if (!area.current) return;
    setSaving(true);
    try {
      onAction({ type: "crop", dataUrl: await cropImageToDataUrl(imageUrl, area.current) });
    } catch {
      setSaving(false);
    }
  };

  return (
    <>
      <ModalHeader title={title} onClose={close} />
      <Stage ref={stage}>
        <Cropper
          ref={cropper}
          image={imageUrl}
          crop={crop}
          zoom={zoom}
          minZoom={minZoom}
          maxZoom={maxZoom}
          aspect={1}
          cropShape={cropShape}
          showGrid={false}
          style={{ mediaStyle: { background: "white" } }}
          cropperProps={{ role: "group", "aria-label": t`Part of the picture` }}
          onCropChange={setCrop}
          onZoomChange={setZoom}
          onCropAreaChange={(_percentages, pixels) => {
            area.current = pixels;
          }}
        />
      </Stage>
      <ModalBody>
        <ZoomRow>
          {t`Zoom`}
          <input
            type="range"
            min={minZoom}
            max={maxZoom}
            step={0.05}
            value={zoom}
            onChange={({ target }) => setZoom(target.valueAsNumber)}
          />
        </ZoomRow>
        <DialogButtons>
          <Button disabled={isSaving} onClick={close}>{t`Cancel`}</Button>
          <PrimaryButton loading={isSaving && t`Saving...`} onClick={() => void save()}>
            {t`Save`}
          </PrimaryButton>
        </DialogButtons>
      </ModalBody>
    </>
  );
}

/*
 * Turns a click on a row into a file choice, reads the chosen file and opens the crop prompt with
 * the result. The state "picture" links the two halves: reading sets it, which mounts the prompt,
 * and closing the prompt clears it. Saving is the parent's task, and so is the error that may come
 * of it.
 */
import { t } from "@lingui/core/macro";
import { type ReactNode, useRef, useState } from "react";
import { useAsyncAction } from "../../../components/async/use-async-action.ts";
import { FieldError } from "../../../components/form/field-parts.tsx";
import { Card } from "../../../components/page/card.ts";
import { ButtonRow } from "../row-parts.tsx";
import { ImageCropPrompt } from "./image-crop-prompt.tsx";
import { readPicture } from "./read-picture.ts";

interface PictureSettingProps {
  title: string;
  cropTitle: string;
  cropShape: "round" | "rect";
  /** Why the last picture could not be saved. */
  error?: string | null;
  onSave(picture: Blob): Promise<void>;
  /** The picture as it is. */
  children: ReactNode;
}

/** A picture that the user replaces by a part of another. */
export function PictureSetting(props: PictureSettingProps) {
  const { title, cropTitle, cropShape, error, onSave, children } = props;
  const input = useRef<HTMLInputElement>(null);
  const [picture, setPicture] = useState<Blob | null>(null);
  const reading = useAsyncAction();

  // A null from readPicture becomes an error that names the file, and the picture is not set, so
  // no crop prompt opens for it.
  const read = (file: File) =>
    reading.run(async () => {
      const readable = await readPicture(file);
      if (!readable) throw new Error(t`"${{ name: file.name }}" can't be read as a picture.`);
      setPicture(readable);
    });
  // A reading error hides the save error of the parent, which shows only while the former is null
  // or undefined.
  const shownError = reading.error ?? error;

  return (
    <>
      <Card style={{ overflow: "clip" }}>
        <ButtonRow
          title={title}
          subtitle={reading.isRunning ? t`Reading the picture…` : t`Click to change`}
          onClick={() => input.current?.click()}
        >
          {children}
        </ButtonRow>
        <input
          ref={input}
          hidden
          type="file"
          // Not every system knows the last two for pictures.
          accept="image/*,.heic,.heif"
          onChange={({ target }) => {
            // The file has to be taken before the value is reset below, since that empties the
            // list. A choice without a file starts nothing.
            if (target.files?.[0]) void read(target.files[0]);
            // Else the same file could not be chosen again.
            target.value = "";
          }}
        />
      </Card>
      {shownError && <FieldError role="alert">{shownError}</FieldError>}
      {picture && (
        <ImageCropPrompt
          picture={picture}
          title={cropTitle}
          cropShape={cropShape}
          onSave={onSave}
          onClose={() => setPicture(null)}
        />
      )}
    </>
  );
}

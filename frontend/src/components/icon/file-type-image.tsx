import { lazy, Suspense } from "react";
import styled from "styled-components";

const Placeholder = styled.span`
  display: inline-block;
  flex: none;
`;

const FileTypePicture = lazy(async () => {
  const { FileTypePicture } = await import("./file-type-pictures.tsx");
  return { default: FileTypePicture };
});

/** The picture of a file type; it keeps its place while the pictures load. */
export function FileTypeImage({ iconName, size }: { iconName: string; size: number }) {
  const placeholder = <Placeholder style={{ width: size, height: size }} />;
  return (
    <Suspense fallback={placeholder}>
      <FileTypePicture iconName={iconName} size={size} />
    </Suspense>
  );
}

import styled from "styled-components";
import { onDemand } from "../on-demand.tsx";

const Place = styled.span`
  display: inline-flex;
  flex: none;
`;

const FileTypePicture = onDemand(
  async () => (await import("./file-type-pictures.tsx")).FileTypePicture,
  () => true,
);

/** The picture of a file type; it keeps its place while the pictures load. */
export function FileTypeImage({ iconName, size }: { iconName: string; size: number }) {
  return (
    <Place style={{ width: size, height: size }}>
      <FileTypePicture iconName={iconName} size={size} />
    </Place>
  );
}

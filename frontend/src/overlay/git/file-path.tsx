/*
 * Splits a path into a muted folder and the name after it, on one line.
 */
import styled from "styled-components";
import { oneLine } from "../../components/tokens/one-line.ts";

const Path = styled.span`
  display: flex;
  flex: 1;
  min-width: 0;
  white-space: nowrap;
`;

/** Gives up its width before the name does. */
const Folder = styled.span`
  flex: 0 9999 auto;
  min-width: 0;
  color: var(--text-muted);
  ${oneLine}
`;

const Name = styled.span`
  flex: 0 1 auto;
  min-width: 0;
  ${oneLine}
`;

export function FilePath({ path }: { path: string }) {
  // Starting two from the end skips a closing slash: "src/lib/" gives 4, so "src/" and "lib/".
  // Without a folder, -1 + 1 gives 0.
  const nameStart = path.lastIndexOf("/", path.length - 2) + 1;
  return (
    <Path>
      {nameStart > 0 && <Folder>{path.slice(0, nameStart)}</Folder>}
      <Name>{path.slice(nameStart)}</Name>
    </Path>
  );
}

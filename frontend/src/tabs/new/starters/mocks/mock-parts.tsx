import type { CSSProperties, ReactNode } from "react";
import styled from "styled-components";

// The mocks are pictures of other programs: their colours follow no theme, and each shape is used once.

/** Scales to the card. The tangent divides one length by another, which not every browser's `calc` can. */
export const Canvas = styled.div<{ $width: number; $height: number }>`
  position: absolute;
  top: 0;
  left: 50%;
  width: ${({ $width }) => $width}px;
  height: ${({ $height }) => $height}px;
  margin-left: ${({ $width }) => -$width / 2}px;
  overflow: hidden;
  line-height: 1.25;
  white-space: nowrap;
  transform-origin: top;
  scale: tan(atan2(100cqh, ${({ $height }) => $height}px));
`;

/** Every property but the children is a style. */
export type ShapeProps = CSSProperties & { children?: ReactNode };

function shape(base: CSSProperties) {
  // biome-ignore lint/correctness/noComponentHookFactories: runs at the top of this module only
  return function Shape({ children, ...style }: ShapeProps) {
    return <div style={{ position: "relative", ...base, ...style }}>{children}</div>;
  };
}

export const Text = shape({});
export const Row = shape({ display: "flex", alignItems: "center", gap: "0.6em" });
export const Spread = shape({
  display: "flex",
  alignItems: "center",
  justifyContent: "space-between",
  gap: "0.6em",
});
export const Stack = shape({ display: "flex", flexDirection: "column", gap: "0.5em" });
export const Pill = shape({ padding: "0.4em 1em", borderRadius: "2em", textAlign: "center" });

const Disc = shape({ display: "grid", flex: "none", placeContent: "center", borderRadius: "50%" });

export function Dot({ size, ...rest }: ShapeProps & { size: number }) {
  return <Disc width={size} height={size} {...rest} />;
}

export function Faces({ size }: { size: number }) {
  return (
    <Row gap={0}>
      {["#f5a97f", "#7fb8f5", "#9ad0a0"].map((colour) => (
        <Dot key={colour} size={size} background={colour} marginRight={-size / 4} />
      ))}
    </Row>
  );
}

export const outline = "1px solid currentcolor";

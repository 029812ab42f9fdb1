/*
 * Shows an image in a square frame and covers the wait for it with a placeholder. Each image
 * starts as "ready" and is turned "late" before the first paint if it hasn't loaded; its load
 * event then makes it "arrived", and the styles of the frame do the fading from that state.
 */
import { type CSSProperties, type ReactNode, useLayoutEffect, useRef, useState } from "react";
import styled from "styled-components";
import { smoothCorners } from "../tokens/corners.ts";

const Frame = styled.span`
  position: relative;
  display: inline-flex;
  flex: none;
  align-items: center;
  justify-content: center;

  & > img {
    position: absolute;
    inset: 0;
    width: 100%;
    height: 100%;
    ${smoothCorners("var(--radius)")}
  }

  &[data-state="late"] > img {
    opacity: 0;
  }

  &[data-state="arrived"] > img {
    transition: opacity var(--fade) ease-out;
  }

  /* What stood in for the image would shine through one with clear parts. */
  &[data-state="arrived"] > :not(img) {
    visibility: hidden;
    transition: visibility 0s var(--fade);
  }
`;

interface ArrivingImageProps {
  src: string;
  size: number;
  /** Stands in for an image that is still on its way. */
  placeholder: ReactNode;
  fit?: "cover" | "contain";
  fadeMs?: number;
  /** The radius of the corners, as a length of CSS. */
  radius?: string;
  onError(): void;
}

/** An image that is there already shows at once; one that comes later fades in. */
export function ArrivingImage(props: ArrivingImageProps) {
  // A new `src` mounts a new Picture, so its state starts at "ready" again. Without the key, an
  // image that had faded in would leave "arrived" behind for the next one.
  return <Picture key={props.src} {...props} />;
}

function Picture({
  src,
  size,
  placeholder,
  fit = "cover",
  fadeMs = 200,
  radius = "0px",
  onError,
}: ArrivingImageProps) {
  const image = useRef<HTMLImageElement>(null);
  // Only "late" can become "arrived", so an image that was there from the start never fades. One
  // that fails while late stays late, and its placeholder remains.
  const [state, setState] = useState<"ready" | "late" | "arrived">("ready");

  useLayoutEffect(() => {
    // Being a layout effect, this runs before the browser paints, so no empty frame flashes up. A
    // data URL carries its own bytes and is never treated as late, even if `complete` is still
    // false.
    if (!image.current?.complete && !src.startsWith("data:")) setState("late");
  }, [src]);

  const style = {
    width: size,
    height: size,
    "--radius": radius,
    "--fade": `${fadeMs}ms`,
  } as CSSProperties;
  return (
    <Frame data-state={state} style={style}>
      {state !== "ready" && placeholder}
      <img
        ref={image}
        src={src}
        alt=""
        draggable={false}
        style={{ objectFit: fit }}
        onLoad={() => setState((before) => (before === "late" ? "arrived" : before))}
        onError={onError}
      />
    </Frame>
  );
}

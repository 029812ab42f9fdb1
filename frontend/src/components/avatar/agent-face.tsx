/*
 * Draws an agent's face as SVG in two forms. `AgentFace` stacks the head, a light and the eyes as
 * separate elements, leaves its paused animations to the clock in `face-clock.ts`, and can let the
 * gaze follow the pointer. `StillAgentFace` puts the same head and eyes into one flat picture.
 * Both set the colours as CSS variables on their outermost element, and the shapes inside read
 * them from there.
 */
import { type CSSProperties, useEffect, useId, useRef } from "react";
import styled, { keyframes } from "styled-components";
import { agentFacePalette, blinkTiming } from "#shared/runtime/ground/icons/agent-face.ts";
import { type AgentAvatarConfig, DEFAULT_AGENT_AVATAR } from "#shared/types/avatar.ts";
import { themed } from "../tokens/colors.ts";
import { animateFace, eyesOpenShare } from "./face-clock.ts";

/**
 * With a share of 0.92 the eyes stay open up to 92% of the cycle, are nearly shut at 95% and open
 * again at 100%. The share is the one `nextFrameAt` reckons with, so the clock's quick frames fall
 * on the blink.
 */
const blink = keyframes`
  0%, ${eyesOpenShare * 100}%, 100% { transform: none; }
  95% { transform: scaleY(0.08); }
`;

/**
 * Only the middle is given; both ends take the element's own opacity, so the light fades from 1 to
 * 0.45 and back.
 */
const glow = keyframes`
  50% { opacity: 0.45; }
`;

/**
 * What blinks and glows is a picture of its own above the face: the browser changes whole elements
 * without painting them anew, and many faces may be in sight all day. The faces' clock moves both on. The
 * pointer's place, from -1 to 1, turns the face and moves its eyes.
 */
const Face = styled.span`
  position: relative;
  display: inline-block;
  flex: none;
  width: calc(120 * var(--unit));
  height: calc(120 * var(--unit));
  transform: rotate(calc(var(--gaze-x, 0) * 4deg));
  transform-origin: 50% 60%;
  transition: transform 250ms;

  svg,
  [data-eyes],
  [data-lids] {
    position: absolute;
    inset: 0;
    width: 100%;
    height: 100%;
  }

  [data-light] {
    position: absolute;
    left: calc(92 * var(--unit));
    top: calc(26 * var(--unit));
    width: calc(8 * var(--unit));
    height: calc(8 * var(--unit));
    border-radius: 50%;
    background: #3ddc84;
    animation: ${glow} 2.4s ease-in-out infinite paused;
    will-change: opacity;
  }

  [data-eyes] {
    transform: translate(
      calc(var(--gaze-x, 0) * 5 * var(--unit)),
      calc(var(--gaze-y, 0) * 4 * var(--unit))
    );
    transition: transform 120ms;
  }

  [data-lids] {
    transform-origin: 50% calc(53 * var(--unit));
    animation: ${blink} var(--blink-cycle) ease-in-out var(--blink-start) infinite paused;
    will-change: transform;
  }

  [data-pupils] {
    transform: translate(calc(var(--gaze-x, 0) * 3px), calc(var(--gaze-y, 0) * 3.2px));
    transition: transform 100ms;
  }

  @media (prefers-reduced-motion: reduce) {
    [data-light],
    [data-lids] {
      animation: none;
    }
  }
`;

/**
 * The coordinates of all drawings here. `--unit` is one of these 120 steps in pixels, so lengths
 * in the style of `Face` match numbers in the paths: at size 60 a unit is 0.5px.
 */
const viewBox = "0 0 120 120";

interface AgentFaceProps {
  size?: number;
  /** The eyes follow the pointer. */
  follow?: boolean;
  /**
   * Null or absent gives the colours of `DEFAULT_AGENT_AVATAR` and a round head.
   */
  config?: AgentAvatarConfig | null;
  /** Faces of different seeds blink at different times. */
  animationSeed?: string;
}

export function AgentFace({ size = 16, follow = false, config, animationSeed }: AgentFaceProps) {
  const face = useRef<HTMLSpanElement>(null);
  // Serves twice: it tells the gradients of different faces apart, and it enters the blink seed,
  // so that two faces of the same agent do not share one seed.
  const id = useId();
  const { cycleMs, startMs } = blinkTiming(`${animationSeed ?? "face"}:${id}`);

  // The animations are paused in the style, so without this registration the face would neither
  // blink nor glow. The returned function takes the face off the clock on unmount or when its
  // timing changes.
  useEffect(() => {
    return face.current ? animateFace(face.current, { cycleMs, startMs }) : undefined;
  }, [cycleMs, startMs]);

  // The pointer listener exists only while `follow` is set, and its cleanup is the function that
  // `followPointer` returns.
  useEffect(() => {
    return follow && face.current ? followPointer(face.current) : undefined;
  }, [follow]);

  // The start is negated because a negative delay begins an animation partway through its cycle.
  // With a cycle of 5000 and a start of 4010, the clock's time 590 falls at 4600, or 92%, where
  // the blink begins. `nextFrameAt` adds `startMs` in the same way; the two must agree.
  const style = {
    ...faceColors(config ?? DEFAULT_AGENT_AVATAR),
    "--unit": `${size / 120}px`,
    "--blink-cycle": `${cycleMs}ms`,
    "--blink-start": `${-startMs}ms`,
  } as CSSProperties;

  // The eyes lie in a second SVG above the head. Their outer span moves with the gaze and the
  // inner one closes the lids, since one element's `transform` could not hold both a transition
  // and the blink.
  return (
    <Face ref={face} style={style} aria-hidden="true">
      <svg viewBox={viewBox} aria-hidden="true">
        <defs>
          <VerticalGradient id={`tv-face-head-${id}`} from="--head-start" to="--head-end" />
          <VerticalGradient id={`tv-face-screen-${id}`} from="--screen-start" to="--screen-end" />
        </defs>
        <Head
          config={config}
          headFill={`url(#tv-face-head-${id})`}
          screenFill={`url(#tv-face-screen-${id})`}
        />
      </svg>
      <span data-light="" />
      <span data-eyes="">
        <span data-lids="">
          <svg viewBox={viewBox} aria-hidden="true">
            <Eyes />
          </svg>
        </span>
      </span>
    </Face>
  );
}

/** For a face too small to be seen blinking or shaded, of which a list has dozens: it costs far less to draw. */
export function StillAgentFace({ size, config }: Pick<AgentFaceProps, "size" | "config">) {
  // Set on the SVG itself, as there is no `Face` around it. The head gets the start colours as
  // flat fills, so no gradients or ids are needed.
  const style = faceColors(config ?? DEFAULT_AGENT_AVATAR);
  return (
    <svg viewBox={viewBox} width={size} height={size} style={style} aria-hidden="true">
      <Head config={config} headFill="var(--head-start)" screenFill="var(--screen-start)" />
      <Eyes />
    </svg>
  );
}

interface HeadProps extends Pick<AgentFaceProps, "config"> {
  /**
   * Any SVG paint: a `url(#…)` to a gradient in `AgentFace`, a plain colour variable in
   * `StillAgentFace`.
   */
  headFill: string;
  screenFill: string;
}

/**
 * Only the shape `square` gives rounded squares; any other value, or no config, gives circles.
 * Cheeks and mouth are the same for both.
 */
function Head({ config, headFill, screenFill }: HeadProps) {
  const head = { fill: headFill, stroke: "var(--ring)", strokeWidth: 2 };
  return (
    <>
      {config?.shape === "square" ? (
        <>
          <rect x="2" y="2" width="116" height="116" rx="34" {...head} />
          <rect x="13" y="13" width="94" height="94" rx="26" fill={screenFill} />
        </>
      ) : (
        <>
          <circle cx="60" cy="60" r="58" {...head} />
          <circle cx="60" cy="60" r="47" fill={screenFill} />
        </>
      )}
      <path d={`${disc(34, 76, 6)}${disc(86, 76, 6)}`} fill="#ff8a5b" fillOpacity="0.28" />
      <path
        d="M48 80Q60 91 72 80"
        fill="none"
        stroke="var(--feature)"
        strokeWidth="3.6"
        strokeLinecap="round"
      />
    </>
  );
}

function Eyes() {
  return (
    <>
      <path d="M44 48v10M76 48v10" stroke="var(--feature)" strokeWidth="16" strokeLinecap="round" />
      <path data-pupils="" d={`${disc(44, 53, 3.8)}${disc(76, 53, 3.8)}`} fill="var(--pupil)" />
    </>
  );
}

/** A circle as part of a path, so that a pair is one element. */
function disc(x: number, y: number, radius: number): string {
  // Two half circles are needed, because an arc that ends where it starts draws nothing. `disc(34,
  // 76, 6)` gives `M28 76A6 6 0 0 0 40 76A6 6 0 0 0 28 76`.
  const half = `A${radius} ${radius} 0 0 0`;
  return `M${x - radius} ${y}${half} ${x + radius} ${y}${half} ${x - radius} ${y}`;
}

/**
 * `from` and `to` are names of CSS variables, not colours. Setting `x2` to 0 and `y2` to 1 turns
 * the default direction, left to right, into top to bottom.
 */
function VerticalGradient({ id, from, to }: { id: string; from: string; to: string }) {
  return (
    <linearGradient id={id} x2="0" y2="1">
      <stop stopColor={`var(${from})`} />
      <stop offset="1" stopColor={`var(${to})`} />
    </linearGradient>
  );
}

/**
 * Works out both palettes and hands them to `themed` in pairs. The keys are the variable names
 * that `Head`, `Eyes` and the gradients use, so a rename has to be made in both places.
 */
function faceColors(config: AgentAvatarConfig): Record<string, string> {
  const light = agentFacePalette(config, "light");
  const dark = agentFacePalette(config, "dark");
  const color = (name: keyof typeof light) => themed({ light: light[name], dark: dark[name] });
  return {
    "--head-start": color("headStart"),
    "--head-end": color("headEnd"),
    "--screen-start": color("screenStart"),
    "--screen-end": color("screenEnd"),
    "--ring": color("ring"),
    "--feature": color("feature"),
    "--pupil": color("pupil"),
  };
}

/** Writes the pointer's place into the face's style, so that nothing is drawn again by React. */
function followPointer(face: HTMLElement): () => void {
  const clamp = (value: number) => Math.max(-1, Math.min(1, value));
  const onPointerMove = ({ clientX, clientY }: PointerEvent) => {
    // Measured on each move, since scrolling or layout may have shifted the face since the last
    // one.
    const { left, top, width, height } = face.getBoundingClientRect();
    // The distance from the face's centre as a share of the window, times 2.2, so the gaze is at
    // its limit about 45% of the window away. In a window 1100px wide, 250px to the right gives
    // 0.5, and 500px or more gives 1.
    const x = clamp((2.2 * (clientX - left - width / 2)) / innerWidth);
    const y = clamp((2.2 * (clientY - top - height / 2)) / innerHeight);
    face.style.setProperty("--gaze-x", x.toFixed(3));
    face.style.setProperty("--gaze-y", y.toFixed(3));
  };
  window.addEventListener("pointermove", onPointerMove, { passive: true });
  // Without the two variables the style falls back to 0, and its transitions bring the face and
  // eyes back to the middle.
  return () => {
    window.removeEventListener("pointermove", onPointerMove);
    face.style.removeProperty("--gaze-x");
    face.style.removeProperty("--gaze-y");
  };
}

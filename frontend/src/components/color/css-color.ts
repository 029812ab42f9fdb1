/**
 * Turns colour text into red, green, blue and alpha numbers, and blends and writes such colours.
 * Text is read either as hex digits or as a function whose arguments are split and converted to
 * channels from 0 to 255. The number readers don't throw: they answer NaN, which passes through
 * the arithmetic and the clamps until one final check turns it into null.
 */
export interface Color {
  /** 0 to 255, as `g` and `b`. */
  r: number;
  g: number;
  b: number;
  /** 0 to 1. */
  a: number;
}

/**
 * Stricter than Number(), which would read an empty text as 0. Capital exponents need no case
 * here, since the text is lowercased first.
 */
const numberPattern = /^[+-]?(\d+\.?\d*|\.\d+)(e[+-]?\d+)?$/;

const names = new Map([
  ["black", "#000000"],
  ["white", "#ffffff"],
]);

const degreesByUnit = { deg: 1, grad: 0.9, rad: 180 / Math.PI, turn: 360 };

/** Reads the syntaxes in which web pages give their colours; null for all others. */
export function parseCssColor(text: unknown): Color | null {
  if (typeof text !== "string") return null;
  const trimmed = text.trim().toLowerCase();
  const value = names.get(trimmed) ?? trimmed;
  if (value.startsWith("#")) return parseHex(value.slice(1));

  // Arguments can't hold parentheses, so a nested calc() leaves no match and gives null.
  const call = /^([a-z]+)\(([^()]*)\)/.exec(value);
  if (!call) return null;
  const [values, alpha] = splitArguments(call[2] as string);
  switch (call[1]) {
    case "rgb":
    case "rgba":
      return makeColor(values.map(parseNumber), parseNumber(alpha ?? "1"));
    case "hsl":
    case "hsla":
      return makeColor(hslChannels(values), parseFraction(alpha ?? "1"));
    case "color":
      return makeColor(rgbSpaceChannels(values), parseFraction(alpha ?? "1"));
    case "oklab":
      return makeColor(oklabChannels(values), parseFraction(alpha ?? "1"));
    default:
      return null;
  }
}

/** One colour seen through another. */
export function layOver(front: Color, back: Color): Color {
  const a = front.a + back.a * (1 - front.a);
  // Two fully transparent colours would otherwise divide 0 by 0 below.
  if (a <= 0) return back;
  // Weighs each colour by the alpha with which it shows, then divides by the joint alpha. White at
  // 0.5 over an opaque 32 gives 127.5 + 16 = 143.5; rounding is left to whoever formats it.
  const channel = (of: "r" | "g" | "b") =>
    (front[of] * front.a + back[of] * back.a * (1 - front.a)) / a;
  return { r: channel("r"), g: channel("g"), b: channel("b"), a };
}

/** A colour moved towards another by a part of the way. */
export function mix(from: Color, to: Color, part: number): Color {
  const between = (of: keyof Color) => from[of] + (to[of] - from[of]) * clamp01(part);
  return {
    r: clampChannel(between("r")),
    g: clampChannel(between("g")),
    b: clampChannel(between("b")),
    a: clamp01(between("a")),
  };
}

/**
 * The second argument replaces the colour's own alpha. An opaque result is written without alpha,
 * any other with three decimals, as 0.740.
 */
export function formatColor(color: Color, alpha = color.a): string {
  const channels = [color.r, color.g, color.b].map(clampChannel);
  return alpha >= 1
    ? `rgb(${channels.join(" ")})`
    : `rgba(${channels.join(", ")}, ${clamp01(alpha).toFixed(3)})`;
}

/** Null when a part does not read as a number. */
function makeColor(channels: number[], alpha: number): Color | null {
  const [r, g, b] = channels;
  // An unsupported colour space arrives as an empty list and ends here.
  if (r === undefined || g === undefined || b === undefined || channels.length > 3) return null;
  // Must come before the clamps: they would let NaN through and turn an infinite value such as
  // 1e999 into 255.
  if (![r, g, b, alpha].every(Number.isFinite)) return null;
  return { r: clampChannel(r), g: clampChannel(g), b: clampChannel(b), a: clamp01(alpha) };
}

function parseHex(digits: string): Color | null {
  if (!/^([\da-f]{3,4}|[\da-f]{6}|[\da-f]{8})$/.test(digits)) return null;
  // Short forms double each digit, so "fff" becomes "ffffff" before it is cut into pairs.
  const full = digits.length < 6 ? digits.replace(/./g, "$&$&") : digits;
  // The pattern above ensures at least three pairs; without a fourth the colour is opaque.
  const [r, g, b, alpha = 255] = (full.match(/../g) ?? []).map((pair) => Number.parseInt(pair, 16));
  return makeColor([r, g, b] as number[], alpha / 255);
}

/** The alpha stands after a slash, or in the older syntax after a third comma. */
function splitArguments(text: string): [values: string[], alpha?: string] {
  const [main = "", alpha] = text.split("/");
  // Without the trim, the blank before a slash would add an empty fourth value, and "1 2 3 / 2"
  // would be refused.
  const values = main.trim().split(/\s*,\s*|\s+/);
  return main.includes(",") && alpha === undefined
    ? [values.slice(0, 3), values[3]]
    : [values, alpha?.trim()];
}

function parseNumber(text: string): number {
  return numberPattern.test(text) ? Number(text) : Number.NaN;
}

function parsePercent(text: string): number {
  return text.endsWith("%") ? parseNumber(text.slice(0, -1)) / 100 : Number.NaN;
}

function parseFraction(text: string): number {
  return text.endsWith("%") ? parsePercent(text) : parseNumber(text);
}

function hslChannels([hueText = "", saturationText = "", lightnessText = ""]: string[]): number[] {
  // The lazy first group leaves a known unit to the second; any other unit stays in the amount and
  // makes it NaN. A bare number is in degrees.
  const [, amount = "", unit = "deg"] = /^(.*?)(deg|grad|rad|turn)?$/.exec(hueText) ?? [];
  const degrees = parseNumber(amount) * degreesByUnit[unit as keyof typeof degreesByUnit];
  // The remainder keeps its sign in JavaScript, so -0.25turn is -90 at first and 270 after this.
  const hue = ((degrees % 360) + 360) % 360;
  const saturation = clamp01(parsePercent(saturationText));
  const lightness = clamp01(parsePercent(lightnessText));

  const chroma = (1 - Math.abs(2 * lightness - 1)) * saturation;
  const second = chroma * (1 - Math.abs(((hue / 60) % 2) - 1));
  // One row for each 60 degrees of hue. Hue 270 takes the fifth: with chroma 1 and second 0.5 that
  // is 0.5, 0, 1.
  const sectors = [
    [chroma, second, 0],
    [second, chroma, 0],
    [0, chroma, second],
    [0, second, chroma],
    [second, 0, chroma],
    [chroma, 0, second],
  ];
  // A hue of NaN finds no row; three NaN channels then carry the failure on.
  const channels = sectors[Math.floor(hue / 60)] ?? [Number.NaN, Number.NaN, Number.NaN];
  return channels.map((channel) => (channel + lightness - chroma / 2) * 255);
}

/** Of wide colours the nearest that we can name: their numbers are taken for those of sRGB. */
function rgbSpaceChannels([space = "", ...values]: string[]): number[] {
  if (space !== "srgb" && space !== "display-p3") return [];
  return values.map((text) => {
    if (text.endsWith("%")) return parsePercent(text) * 255;
    const value = parseNumber(text);
    // Numbers up to 1 are parts of the full channel, larger ones are taken as 0 to 255 already:
    // 0.5 becomes 127.5, and 200 stays.
    return value <= 1 ? value * 255 : value;
  });
}

function oklabChannels([lightnessText = "", aText = "", bText = ""]: string[]): number[] {
  const lightness = parseFraction(lightnessText);
  const a = parseNumber(aText);
  const b = parseNumber(bText);
  // Cubing undoes the cube root of OKLab; the matrix below then leads to linear sRGB, which still
  // needs its transfer curve.
  const l = (lightness + 0.3963377774 * a + 0.2158037573 * b) ** 3;
  const m = (lightness - 0.1055613458 * a - 0.0638541728 * b) ** 3;
  const s = (lightness - 0.0894841775 * a - 1.291485548 * b) ** 3;
  return [
    4.0767416621 * l - 3.3077115913 * m + 0.2309699292 * s,
    -1.2684380046 * l + 2.6097574011 * m - 0.3413193965 * s,
    -0.0041960863 * l - 0.7034186147 * m + 1.707614701 * s,
  ].map((linear) => encodeLinear(clamp01(linear)) * 255);
}

function encodeLinear(value: number): number {
  return value <= 0.0031308 ? 12.92 * value : 1.055 * value ** (1 / 2.4) - 0.055;
}

function clampChannel(value: number): number {
  return Math.round(Math.min(255, Math.max(0, value)));
}

/**
 * NaN stays NaN, on which the HSL reader relies for unreadable percentages.
 */
function clamp01(value: number): number {
  return Math.min(1, Math.max(0, value));
}

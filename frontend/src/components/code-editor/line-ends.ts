import {
  type ChangeDesc,
  RangeSet,
  RangeSetBuilder,
  RangeValue,
  type Text,
} from "@codemirror/state";

export type LineEnd = "\n" | "\r\n" | "\r";

/** The text as an editor holds it. */
export function withLineFeeds(text: string): string {
  return text.includes("\r") ? text.replace(/\r\n?/g, "\n") : text;
}

/** One that differs from most others of its text. It lies on the line feed that stands for it. */
class OddLineEnd extends RangeValue {
  // What is typed at its edges stays outside, and it goes with its line feed.
  override startSide = 1;
  override endSide = -1;

  constructor(readonly lineEnd: LineEnd) {
    super();
  }
}

/** The line ends of a file, beside the text in its editor, which has line feeds only. */
export class LineEnds {
  private constructor(
    private readonly common: LineEnd,
    private readonly odd: RangeSet<OddLineEnd>,
  ) {}

  static of(text: string): LineEnds {
    if (!text.includes("\r")) return new LineEnds("\n", RangeSet.empty);
    const ends = Array.from(text.matchAll(/\r\n?|\n/g));
    const common = mostCommon(ends.map(([end]) => end as LineEnd));
    const odd = new RangeSetBuilder<OddLineEnd>();
    let dropped = 0;
    for (const { 0: end, index } of ends) {
      const at = index - dropped;
      if (end !== common) odd.add(at, at + 1, new OddLineEnd(end as LineEnd));
      dropped += end.length - 1;
    }
    return new LineEnds(common, odd.finish());
  }

  /** After a change in the editor. A new line ends as most others do. */
  map(changes: ChangeDesc): LineEnds {
    return this.odd.size > 0 ? new LineEnds(this.common, this.odd.map(changes)) : this;
  }

  write(doc: Text): string {
    let text = "";
    let written = 0;
    for (const cursor = this.odd.iter(); cursor.value; cursor.next()) {
      text += doc.sliceString(written, cursor.from, this.common) + cursor.value.lineEnd;
      written = cursor.to;
    }
    return text + doc.sliceString(written, doc.length, this.common);
  }
}

function mostCommon(ends: readonly LineEnd[]): LineEnd {
  const count = (lineEnd: LineEnd) => ends.filter((end) => end === lineEnd).length;
  return (["\n", "\r\n", "\r"] as const).reduce((a, b) => (count(b) > count(a) ? b : a));
}

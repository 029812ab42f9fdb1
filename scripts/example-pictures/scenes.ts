/**
 * Describes small pictures as SVG text. The helpers return the markup of one or several shapes,
 * and `scenes` lists such strings under the name of each picture. Nothing is drawn here: whoever
 * uses a scene joins its strings, in their order, inside an SVG element that shows 160 by 90
 * units, and later shapes cover earlier ones. Positions of repeated shapes are worked out from
 * their index, without chance, so a scene gives the same markup each time.
 */
const box = (x: number, y: number, width: number, height: number, fill: string, radius = 0) =>
  `<rect x="${x}" y="${y}" width="${width}" height="${height}" rx="${radius}" fill="${fill}"/>`;
/**
 * Here x and y are the middle, while for `box` they are the upper left corner.
 */
const oval = (x: number, y: number, rx: number, ry: number, fill: string) =>
  `<ellipse cx="${x}" cy="${y}" rx="${rx}" ry="${ry}" fill="${fill}"/>`;
const disc = (x: number, y: number, radius: number, fill: string) =>
  oval(x, y, radius, radius, fill);
const area = (path: string, fill: string) => `<path d="${path}" fill="${fill}"/>`;
/**
 * The round ends reach half the width beyond the path: a line of width 6 is 3 units longer at
 * either end than its coordinates say.
 */
const line = (path: string, stroke: string, width = 1) =>
  `<path d="${path}" fill="none" stroke="${stroke}" stroke-width="${width}" stroke-linecap="round" stroke-linejoin="round"/>`;
/**
 * Calls `draw` with 0 up to count - 1. The result is a list, not a string, which is why a scene
 * may hold both; to combine it with a string by `+`, it has to be joined first, as `flower` does
 * with its petals.
 */
const times = (count: number, draw: (index: number) => string) =>
  Array.from({ length: count }, (_, index) => draw(index));

/**
 * The gradient runs straight down, since x2 is 0 and y2 is 1. With one colour both stops are alike
 * and the sheet is plain. The box covers the whole sheet, so a sky has to come first in its scene.
 * Its id is fixed, so a picture can have one sky only.
 */
const sky = (top: string, bottom = top) =>
  `<linearGradient id="sky" x2="0" y2="1"><stop stop-color="${top}"/><stop offset="1" stop-color="${bottom}"/></linearGradient>${box(0, 0, 160, 90, "url(#sky)")}`;
/**
 * Goes up the left side to half a width below the top, over to the right, and down. The arc's
 * radius of 1 is too small for the span, and SVG enlarges such a radius until it fits, which gives
 * a half circle. With x 48, y 43, width 9 and height 19, the side runs from 62 up to 47.5 and the
 * curve peaks at 43. The height has to be at least half the width.
 */
const arch = (x: number, y: number, width: number, height: number, fill: string) =>
  area(`M${x} ${y + height}V${y + width / 2}a1 1 0 0 1 ${width} 0V${y + height}z`, fill);
/**
 * The second bar appends `66` to the colour as its opacity, 102 of 255 or 40 percent. So the
 * colour has to be written with six hex digits: `#fff` would become `#fff66`, which is no colour.
 */
const slideTitle = (fill: string) =>
  box(12, 11, 62, 6, fill, 2) + box(12, 20, 38, 3, `${fill}66`, 1.5);

function flower(x: number, y: number, colour: string): string {
  // Six petals stand 60 degrees apart, with their middles 5 units from the heart. Neighbours are
  // then 5 units apart as well, less than twice their radius of 3.8, so they overlap and leave no
  // gap in the ring.
  const petals = times(6, (petal) => {
    const angle = (petal * Math.PI) / 3;
    return disc(x + 5 * Math.cos(angle), y + 5 * Math.sin(angle), 3.8, colour);
  });
  // The stem comes first, so that petals and heart cover its upper end. Wherever a flower stands,
  // its stem bends to the same point, 80 100, which lies below the sheet; so the stems draw
  // together like those of a bunch.
  return (
    line(`M${x} ${y}Q${x} 70 80 100`, "#6c9a5f") + petals.join("") + disc(x, y, 2.8, "#f7d154")
  );
}

/** The shapes of each picture, from back to front, on a sheet of 160 by 90. */
export const scenes: Record<string, (string | string[])[]> = {
  "archfirm-architecture": [
    sky("#7f9bb3", "#e8d9c3"),
    area("M0 62 30 40 58 56 96 30 160 60V90H0z", "#71808a"),
    box(0, 70, 160, 20, "#46503f"),
    box(78, 50, 66, 22, "#cfc8bb"),
    box(92, 32, 58, 18, "#ebe6db"),
    times(5, (pane) => box(82 + pane * 12, 54, 10, 18, "#f6c777")),
    box(98, 37, 46, 9, "#39444d"),
  ],
  "plumber-owner": [
    sky("#cfe6f5", "#9cc4e0"),
    line("M20 20H52V72H20M140 14H112V48H140", "#7d93a6", 6),
    disc(112, 31, 5, "#e4572e"),
    box(58, 54, 44, 50, "#f4f4f0", 16),
    area("M68 54h4v12h16V54h4v36H68z", "#1f4a8a"),
    disc(80, 38, 13, "#e0a77f"),
    area("M67 34a13 13 0 0 1 26 0h7v2H67z", "#ffc93c"),
    disc(75, 40, 1.2, "#33261f") + disc(85, 40, 1.2, "#33261f"),
    line("M76 45q4 3 8 0", "#33261f"),
  ],
  "skinbrand-skincare": [
    sky("#f0d9c4", "#dfb497"),
    disc(80, 44, 34, "#f8ebdc"),
    box(0, 74, 160, 16, "#c58f6d"),
    box(67, 36, 26, 42, "#8a4a24", 5),
    box(73, 27, 14, 10, "#d9b36c", 1),
    box(76, 12, 8, 16, "#2f2622", 4),
    box(70, 48, 20, 20, "#faf4ec", 1),
    line("M75 55h10M77 60h6", "#8a4a24"),
  ],
  "rentalhome-hotel": [
    sky("#6db9ec", "#dff1fb"),
    disc(108, 18, 8, "#fff3c4"),
    box(0, 46, 160, 44, "#2b8ac0"),
    area("M0 54Q70 46 112 64L126 90H0z", "#d9c08f"),
    box(42, 34, 50, 28, "#fffdf8"),
    area("M38 35 67 22 96 35z", "#cf6a43"),
    times(3, (door) => arch(48 + door * 14, 43, 9, 19, "#2f6690")),
    box(46, 68, 56, 10, "#63d2de", 3),
  ],
  "chefstable-restaurant": [
    sky("#1b100b", "#5a2c14"),
    times(4, (lamp) => {
      // Gives 26, 62, 98 and 134, the same middles as those of the plates further down, so each
      // lamp hangs above a plate. A change to one row has to be made in the other.
      const x = 26 + lamp * 36;
      return (
        line(`M${x} 0V26`, "#6b4a30", 0.5) + disc(x, 29, 9, "#ffb45422") + disc(x, 29, 3, "#ffd08a")
      );
    }),
    area("M66 64q-4-12 6-20 0 8 5 8-2-12 7-20 0 12 8 18 4 7 1 14z", "#e2701f"),
    box(0, 64, 160, 26, "#3a2013"),
    times(
      4,
      (plate) =>
        oval(26 + plate * 36, 76, 12, 4, "#a8977f") + oval(26 + plate * 36, 75, 5, 2, "#7a3420"),
    ),
  ],
  "calmstudio-wellness": [
    sky("#dfe8d5", "#f5ecd7"),
    disc(112, 36, 20, "#fffaf0"),
    area("M0 56Q40 34 84 54T160 48V90H0z", "#a9bf9f"),
    area("M0 72Q60 56 160 72V90H0z", "#7c9c7c"),
    oval(118, 76, 19, 6, "#56605a") + oval(118, 67, 14, 5, "#747d75"),
    oval(118, 59, 10, 4, "#949b90") + oval(118, 53, 6, 3, "#b9bdb0"),
  ],
  "flowerstall-florist": [
    sky("#2c4f38", "#1b3324"),
    times(17, (index) =>
      flower(
        12 + index * 8.5,
        30 + ((index * 19) % 34),
        ["#f4a6b7", "#fff1e6", "#e8705f", "#c9a0dc"][index % 4] ?? "",
      ),
    ),
  ],
  "video-f1": [
    sky("#34275c", "#f59563"),
    box(0, 56, 160, 34, "#26262e"),
    times(8, (kerb) => box(kerb * 20, 54, 10, 3, "#f3f3f3")),
    times(4, (streak) => line(`M${4 + streak * 5} ${60 + streak * 5}h24`, "#ffffff55")),
    area("M38 70V50h10v8l22-6 10-6 6 10 24 4 24 8v3z", "#e5322d"),
    disc(86, 54, 4, "#ffe066"),
    times(
      2,
      (wheel) => disc(54 + wheel * 58, 69, 9, "#0c0c10") + disc(54 + wheel * 58, 69, 3.5, "#999"),
    ),
  ],
  "video-sandwich": [
    sky("#ffd866", "#ffab4d"),
    oval(80, 80, 44, 5, "#fffaf0"),
    box(50, 68, 60, 10, "#c9833c", 5),
    box(48, 58, 64, 7, "#7a3b22", 3.5),
    area("M48 51h64l-14 7-18-4-18 4z", "#fff0a0"),
    box(52, 42, 56, 5, "#e23e2f", 2.5),
    line("M50 36q5-5 10 0t10 0 10 0 10 0 10 0 10 0", "#4fa83d", 4),
    area("M50 29c0-22 60-22 60 0z", "#c9833c"),
  ],
  "video-restyle": [
    sky("#a9d3ef", "#e9f3f9"),
    box(80, 0, 80, 90, "#1d0f3d"),
    disc(122, 30, 15, "#ff4fa3"),
    times(10, (house) =>
      box(house * 16 + 1, 34 + ((house * 17) % 28), 14, 60, house < 5 ? "#8795a1" : "#4527a0"),
    ),
    times(10, (house) =>
      box(house * 16 + 5, 40 + ((house * 17) % 28), 6, 3, house < 5 ? "#dde6ec" : "#2df2ff"),
    ),
    line("M80 0V90", "#fff") + disc(80, 45, 4, "#fff"),
  ],
  "video-drums": [
    sky("#120f24", "#3a1c4a"),
    area("M30 0 50 90h60zM130 0 110 90H50z", "#ffd98a22"),
    line("M36 36V84M124 32V84", "#aaa"),
    oval(36, 36, 16, 2.5, "#e8bd54") + oval(124, 32, 16, 2.5, "#e8bd54"),
    times(
      2,
      (drum) =>
        box(56 + drum * 27, 32, 21, 14, "#c62f3e", 2) + oval(66.5 + drum * 27, 32, 10.5, 3, "#eee"),
    ),
    disc(80, 66, 20, "#c62f3e") + disc(80, 66, 16, "#f1ece2"),
    line("M56 14 70 27M106 12 92 27", "#e3c396", 1.5),
  ],
  "image-watch": [
    sky("#e6e8ea", "#aab0b6"),
    box(68, 0, 24, 90, "#5b3a26"),
    box(104, 42, 6, 6, "#8d949b", 1),
    disc(80, 45, 27, "#f2f4f6") + disc(80, 45, 23, "#174434"),
    times(12, (hour) =>
      disc(
        80 + 19 * Math.cos((hour * Math.PI) / 6),
        45 + 19 * Math.sin((hour * Math.PI) / 6),
        1,
        "#e8dcb5",
      ),
    ),
    line("M71 38 80 45 94 35", "#fff", 1.6),
  ],
  "image-app": [
    sky("#e5defc", "#c3b6f5"),
    times(
      3,
      (phone) =>
        box(20 + phone * 42, 9, 36, 72, "#fff", 6) + box(24 + phone * 42, 16, 28, 16, "#6b4ee6", 3),
    ),
    times(4, (row) => box(24, 38 + row * 10, 28, 6, "#ece8fb", 2)),
    times(4, (bar) => box(67 + bar * 7, 62 - bar * 7, 5, 12 + bar * 7, "#9c88f0", 1.5)),
    disc(122, 55, 12, "#ece8fb") + area("M122 55V43a12 12 0 1 1-11 17z", "#3cc795"),
  ],
  "image-logo": [
    sky("#f8efdd"),
    area("M65 44a15 15 0 0 1 30 0z", "#e2762d"),
    line("M80 16v7M62 23l5 5M98 23l-5 5M54 38l6 2M106 38l-6 2", "#e2762d", 2.5),
    area("M56 47h48a24 26 0 0 1-48 0z", "#43281c"),
    line("M102 52c13-2 11 14-4 12M60 77h40", "#43281c", 3),
  ],
  "image-hotel": [
    sky("#f29f72", "#fde3bd"),
    disc(136, 24, 9, "#fff5da"),
    box(0, 60, 160, 30, "#e3b283"),
    box(22, 28, 104, 34, "#c9714a"),
    times(5, (door) => arch(29 + door * 19, 36, 13, 26, "#6f3421")),
    area("M30 67h88l12 16H18z", "#3ea9b3"),
    line("M142 68V44M136 50v6h6M148 47v6h-6", "#4d7048", 3),
  ],
  "slides-board": [
    sky("#14264a"),
    slideTitle("#ffffff"),
    times(6, (bar) =>
      box(14 + bar * 22, 68 - bar * 7, 15, 12 + bar * 7, bar === 5 ? "#5fd896" : "#4a78d6", 1.5),
    ),
  ],
  "slides-survey": [
    sky("#fbf8f1"),
    slideTitle("#22303c"),
    times(4, (bar) => box(12, 35 + bar * 11, 72 - bar * 15, 7, "#1d9a8f", 2)),
    disc(122, 52, 23, "#f2b84b") + area("M122 52V29a23 23 0 1 1-22 30z", "#1d9a8f"),
    disc(122, 52, 12, "#fbf8f1"),
  ],
  "slides-launch": [
    sky("#4c2bd1", "#e0559c"),
    slideTitle("#ffffff"),
    area("M110 60h12l-6 20z", "#ffd166") + area("M108 44l-9 18h34l-9-18z", "#2b1770"),
    area("M116 12q16 18 8 48h-16q-8-30 8-48z", "#fff") + disc(116, 34, 4, "#4c2bd1"),
    line("M15 66H75", "#ffffff88"),
    times(4, (step) => disc(15 + step * 20, 66, 3, "#fff")),
  ],
  "slides-workshop": [
    sky("#f3f5f7"),
    slideTitle("#22303c"),
    times(10, (note) => {
      // Two rows of five: the remainder is the column, and notes 5 to 9 go to the lower row. Note
      // 7 is in column 2, at x 68 and y 58. The last column starts at 124 and ends at 147, still
      // on the sheet.
      const [x, y] = [12 + (note % 5) * 28, note < 5 ? 32 : 58];
      // With three colours over five columns the rows don't repeat each other: note 0 takes the
      // first colour, note 5 below it the third. The remainder stays from 0 to 2, so the empty
      // string is never used.
      const colour = ["#ffe27a", "#ffb3c1", "#a8e6cf"][note % 3] ?? "";
      // One path draws two lines of writing: 15 units to the right, then back by 15 and down by 5
      // without drawing, then 9 units. `#0005` is black at a third of full opacity, so the note's
      // colour shows through.
      return box(x, y, 23, 21, colour, 1) + line(`M${x + 4} ${y + 7}h15m-15 5h9`, "#0005");
    }),
  ],
};

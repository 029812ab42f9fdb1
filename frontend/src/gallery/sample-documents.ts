/** One document for each shape that a preview can take. */
export const sampleDocuments = [
  {
    key: "deck",
    label: "Deck",
    note: "Paginated · 4 slides · 16:9 fixed canvas",
    html: `<!doctype html>
<style>
  @page { size: 1280px 720px }
  body { margin: 0; background: #14121f; color: #f4f1ea; font-family: Georgia, serif }
  section {
    display: grid; align-content: center; box-sizing: border-box; width: 1280px; height: 720px;
    padding: 0 110px; break-after: page;
  }
  section:last-child { break-after: auto }
  h1 { margin: 0; font-size: 92px; font-weight: 400 }
  p { font-size: 32px; opacity: 0.7 }
</style>
<section><h1>The long way home</h1><p>A walk along the coast, in four parts</p></section>
<section><h1>Salt and wind</h1><p>Where the path begins</p></section>
<section><h1>The lighthouse</h1><p>Two hundred steps, one lamp</p></section>
<section><h1>Home</h1><p>Soup, and dry socks</p></section>`,
  },
  {
    key: "report",
    label: "Report",
    note: "Paginated · 2 portrait pages",
    html: `<!doctype html>
<style>
  @page { size: A4; margin: 0 }
  body { margin: 0; background: #d9dce1; color: #1f2328; font: 17px/1.6 sans-serif }
  section {
    box-sizing: border-box; width: 794px; height: 1123px; padding: 90px; background: #fff;
    break-after: page;
  }
  section:last-child { break-after: auto }
  @media screen { section { margin: 0 auto 24px } }
</style>
<section><h1>Water levels</h1><p>The lake fell by eleven centimetres between May and August. Most of
that is evaporation; the dam let through as much as in other years.</p></section>
<section><h1>What to do</h1><p>Nothing before October. If it has not rained by then, close the upper
gate for two weeks and measure again.</p></section>`,
  },
  {
    key: "landing",
    label: "Landing page",
    note: "Fluid · responsive, auto-sized",
    html: `<!doctype html>
<meta name="viewport" content="width=device-width, initial-scale=1">
<style>
  body { margin: 0; background: #f7f3ec; color: #2b2320; font: 17px/1.5 sans-serif }
  main { box-sizing: border-box; max-width: 1120px; margin: auto; padding: 6vw 24px }
  h1 { margin: 0; font-size: clamp(32px, 6vw, 72px); line-height: 1.1 }
  ul {
    display: grid; grid-template-columns: repeat(auto-fit, minmax(200px, 1fr)); gap: 16px;
    margin: 40px 0 0; padding: 0; list-style: none;
  }
  li { padding: 20px; border-radius: 12px; background: #fff }
  a { color: #b4451f }
</style>
<main>
  <h1>Bread, baked while you sleep</h1>
  <p>Order until ten, eat at seven. <a href="https://bread.example/order">Order a loaf</a></p>
  <ul><li>Rye, with caraway</li><li>Wheat, long risen</li><li>Spelt and honey</li><li>Rolls, by the dozen</li></ul>
</main>`,
  },
  {
    key: "note",
    label: "Short note",
    note: "Fluid · sizes to its content",
    html: `<!doctype html>
<style>
  body { max-width: 640px; margin: 0 auto; padding: 24px; color: #222; font: 16px/1.6 sans-serif }
  h1 { margin: 0; font-size: 24px }
  small { color: #777 }
</style>
<h1>Garden, week 14</h1>
<small>Sunday evening</small>
<p>The beans are up, and the slugs know it.</p>
<p>For next week:</p>
<ul><li>copper tape for the beds</li><li>water the currants</li><li>bring back the ladder</li></ul>`,
  },
] as const;

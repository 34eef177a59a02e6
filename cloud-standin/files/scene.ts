// A small landscape as SVG, chosen by a hash: no two texts look alike, and the same one always looks the same.

/** Numbers from 0 to below 1 that follow from the text. */
function numbersFrom(hash: string): () => number {
  // Eight hex digits fill 32 bits; the rest of the hash has no influence on the scene.
  let state = Number.parseInt(hash.slice(0, 8), 16);
  return () => {
    state = (state + 0x6d2b79f5) | 0;
    const mixed = Math.imul(state ^ (state >>> 15), state | 1);
    // The unsigned 32-bit number divided by 2 ** 32 stays below 1.
    return ((mixed ^ (mixed >>> 13) ^ (mixed >>> 16)) >>> 0) / 2 ** 32;
  };
}

function hill(level: number, steepness: number, shift: number): string {
  // Nine points, 125 apart, span the full width from 0 to 1000.
  const points = Array.from({ length: 9 }, (_, index) => {
    const y = level + steepness * Math.sin(index * 1.1 + shift);
    return `${index * 125},${y.toFixed(0)}`;
  });
  return `M0,1000 L${points.join(' L')} L1000,1000 Z`;
}

export function drawScene(hash: string, width: number, height: number): string {
  // Every call moves the sequence on, so an added, removed or reordered call changes all that is
  // drawn after it.
  const next = numbersFrom(hash);
  const hue = Math.floor(next() * 360);
  const second = hue + 40 + next() * 140;
  const sun = { x: 150 + next() * 500, y: 180 + next() * 250, r: 60 + next() * 90 };
  const hills = [0, 1, 2].map((row) => {
    // Later rows lie lower and darker and cover earlier ones: they start at 520, 660 and 800, with
    // lightness 60, 45 and 30.
    const path = hill(520 + row * 140 + next() * 60, 40 + next() * 70, next() * 6);
    return `<path d="${path}" fill="hsl(${second + row * 18}, 42%, ${60 - row * 15}%)"/>`;
  });
  const count = 3 + Math.floor(next() * 6);
  const dots = Array.from({ length: count }, () => {
    const [x, y, r] = [next() * 1000, next() * 480, 6 + next() * 22];
    return `<circle cx="${x.toFixed(0)}" cy="${y.toFixed(0)}" r="${r.toFixed(0)}" fill="#fff" opacity="0.55"/>`;
  });
  // The square view is stretched to the picture, so the sun's radii make up for it. At 640 by 960,
  // r 90 gives rx 90 and ry 60, both 57.6 pixels.
  return `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}" viewBox="0 0 1000 1000" preserveAspectRatio="none">
<defs><linearGradient id="sky" x2="0.3" y2="1">
<stop stop-color="hsl(${hue}, 70%, 62%)"/><stop offset="1" stop-color="hsl(${second}, 75%, 84%)"/>
</linearGradient></defs>
<rect width="1000" height="1000" fill="url(#sky)"/>
<ellipse cx="${sun.x.toFixed(0)}" cy="${sun.y.toFixed(0)}" rx="${((sun.r * height) / Math.max(width, height)).toFixed(0)}" ry="${((sun.r * width) / Math.max(width, height)).toFixed(0)}" fill="hsl(${second + 180}, 95%, 84%)"/>
${dots.join('')}${hills.join('')}</svg>`;
}

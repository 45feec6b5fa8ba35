// Draws the assistant ball's pet: draw(ctx, mood, t) paints one picture of 224 x 224; t runs from 0 to 1 in four
// seconds. Every movement repeats a whole number of times in that span, so each loop closes. The names of the parts
// are those of the body; angles are in radians, lengths in pixels.
const COAT = '#3d4f7c';
const DARK_COAT = '#2c3a5e';
const WHITE = '#fffaf0';
const INK = '#1f2740';
const BLUSH = '#ff8d7a90';
const BEAK = '#ff9a3d';
const DARK_BEAK = '#e87a2a';
const LEAF = '#ffc83d';
const STEM = '#e79a1f';
const GROUND = 202;
/** With the feet at 0, 0. */
const BODY = 'M0-142C50-142 62-108 64-74C68-24 48 0 0 0C-48 0-68-24-64-74C-62-108-50-142 0-142';
/** Top of the sky, horizon, ground. */
const MOODS = {
  sleep: ['#3d4384', '#7a78b8', '#565a9c'],
  bored: ['#8fcbe8', '#cfeaf3', '#7fb9a0'],
  wave: ['#ff9d88', '#ffdcc6', '#ec9080'],
  talk: ['#79cdb6', '#c9eedd', '#58ae98'],
  left: ['#8db8f0', '#d3e5fb', '#84bb7c'],
  right: ['#b9a4ea', '#e6dcfa', '#84bb7c'],
};

const swing = (t, times, shift = 0) => Math.sin(2 * Math.PI * (t * times + shift));
const pulse = (t, from, to) => (t < from || t > to ? 0 : Math.sin((Math.PI * (t - from)) / (to - from)) ** 2);

/** A foot slides back with the ground for half a step, then swings forward through the air. */
const footAt = step =>
  step < 0.5 ? [13 - step * 52, 0] : [step * 52 - 39, Math.sin((step - 0.5) * 2 * Math.PI) * 8];

/** What each mood makes of the calm pet. */
const POSES = {
  sleep: t => ({
    wide: 1.1 - swing(t, 1) * 0.015,
    tall: 0.84 + swing(t, 1) * 0.03,
    eyes: 'shut',
    arms: [-0.1, -0.1],
    leaf: -0.8 + swing(t, 1) * 0.12,
  }),
  // The leaf hangs down; a puff of breath lifts it, and it falls back.
  bored(t) {
    const blow = pulse(t, 0.55, 0.85);
    return {
      lean: swing(t, 1) * 0.04,
      face: swing(t, 1) * 5,
      look: swing(t, 1) * 3,
      lid: 0.55 * (1 - blow),
      puff: blow,
      leaf: 1.25 - blow * 1.4,
      arms: [0.1, 0.1],
    };
  },
  wave(t) {
    const jump = Math.abs(swing(t, 2));
    return {
      hop: jump * 7,
      tall: 0.97 + jump * 0.05,
      wide: 1.02 - jump * 0.03,
      lean: -0.06,
      eyes: 'happy',
      mouth: 1,
      arms: [0.5, 2.3 + swing(t, 6) * 0.3],
      leaf: 0.1 + swing(t, 4, -0.1) * 0.25,
    };
  },
  talk(t) {
    const voice = Math.abs(swing(t, 5)) * (0.65 + 0.35 * swing(t, 2, 0.1));
    return {
      lean: swing(t, 2) * 0.03,
      mouth: voice,
      leaf: -0.35 + swing(t, 4) * 0.12,
      arms: [0.5 + swing(t, 2) * 0.35, 0.9 + swing(t, 2, 0.3) * 0.5],
    };
  },
  walk(t) {
    const stride = swing(t, 4);
    return {
      hop: Math.abs(stride) * 5,
      lean: 0.05 + stride * 0.07,
      face: 9,
      look: 2,
      mouth: 0.35,
      arms: [0.7 + stride * 0.3, 0.7 - stride * 0.3],
      feet: [footAt((t * 4) % 1), footAt((t * 4 + 0.5) % 1)],
      leaf: -0.35 + swing(t, 8) * 0.12,
    };
  },
};

const poseOf = (mood, t) => ({
  lean: 0,
  hop: 0,
  wide: 1 + swing(t, 2) * 0.01,
  tall: 1 - swing(t, 2) * 0.015,
  leaf: 0.2 + swing(t, 2) * 0.06,
  face: 0,
  look: 0,
  eyes: 'open',
  open: 1 - Math.max(pulse(t, 0.3, 0.36), pulse(t, 0.9, 0.96)),
  lid: 0,
  mouth: 0,
  puff: 0,
  arms: [0.35, 0.35],
  feet: [
    [0, 0],
    [0, 0],
  ],
  ...(POSES[mood] ?? POSES.walk)(t),
});

function draw(ctx, mood, t) {
  const p = poseOf(mood, t);
  const isWalking = mood === 'left' || mood === 'right';

  const oval = (x, y, rx, ry, color, turn = 0) => {
    ctx.beginPath();
    ctx.ellipse(x, y, rx, ry, turn, 0, 2 * Math.PI);
    ctx.fillStyle = color;
    ctx.fill();
  };
  const shape = (path, color) => {
    ctx.fillStyle = color;
    ctx.fill(new Path2D(path));
  };
  const line = (path, width, color) => {
    ctx.lineWidth = width;
    ctx.lineCap = 'round';
    ctx.lineJoin = 'round';
    ctx.strokeStyle = color;
    ctx.stroke(new Path2D(path));
  };
  const at = (x, y, turn, paint) => {
    ctx.save();
    ctx.translate(x, y);
    ctx.rotate(turn);
    paint();
    ctx.restore();
  };
  const onBothSides = paint => {
    for (const side of [-1, 1])
      at(0, 0, 0, () => {
        ctx.scale(side, 1);
        paint(side);
      });
  };

  function drawScene() {
    const [top, horizon, ground] = MOODS[mood];
    const sky = ctx.createLinearGradient(0, 0, 0, 190);
    sky.addColorStop(0, top);
    sky.addColorStop(1, horizon);
    shape('M0 0h224v224h-224', sky);
    oval(112, 262, 190, 84, ground);
    for (const i of isWalking ? [0, 1, 2] : []) {
      line(`M${((360 + i * 120 - t * 120) % 360) - 80} 72h30`, 15, '#ffffff80');
      oval(((312 + i * 104 - t * 208) % 312) - 44, 214, 8, 3, '#ffffff70');
    }
    oval(112, GROUND + 2, 60 * p.wide - p.hop, 7, '#2a1a3830');
  }

  function drawEye(x, side) {
    const lid = -105 + p.lid * 20;
    oval(x, -92, 10, Math.max(2, 12 * p.open), INK);
    oval(x + 3 * side, Math.max(-96, lid + 5), 3.5, 3.5 * p.open, '#fff');
    if (p.lid <= 0.05) return;
    shape(`M${x - 13}-108h26V${lid + 3}l-26-6`, WHITE);
    line(`M${x - 9} ${lid - 2}l18 4.5`, 3.5, INK);
  }

  function drawBeak() {
    const open = p.puff > 0.1 ? p.puff * 0.5 : p.mouth;
    if (open > 0.05) shape(`M-11-76Q0-${70 - open * 26} 11-76Z`, DARK_BEAK);
    if (open > 0.3) oval(0, -73 + open * 5, 5, open * 3.5, '#8c2f3b');
    shape('M-14-78Q0-92 14-78Q7-69 0-69Q-7-69-14-78', BEAK);
    oval(-3, -81.5, 4, 1.6, '#ffffff80');
  }

  function drawFace() {
    onBothSides(side => {
      oval(22, -88, 27, 25, WHITE, -0.2);
      oval(41, -74, 9, 6, BLUSH);
      if (p.eyes === 'shut') line('M16-92Q26-81 36-92', 6, INK);
      else if (p.eyes === 'happy') line('M16-86Q26-104 36-86', 6, INK);
      else drawEye(26 + p.look * side, side);
    });
    drawBeak();
  }

  function drawBody() {
    shape(BODY, COAT);
    at(0, 0, 0, () => {
      ctx.clip(new Path2D(BODY));
      oval(p.face / 2, -26, 46, 46, WHITE);
      ctx.translate(p.face, 8);
      ctx.scale(1.1, 1.1);
      drawFace();
    });
    onBothSides(side => {
      const arm = p.arms[side < 0 ? 0 : 1];
      at(57, -66, -arm, () => oval(0, 20, 11, 27, DARK_COAT));
    });
    at(0, -138, p.leaf, () => {
      line('M0 4V-12', 4.5, STEM);
      shape('M0-8Q-10-20-27-22C-26-38-10-44 0-34C10-44 26-38 27-22Q10-20 0-8', LEAF);
    });
  }

  const drawSleep = () => {
    for (const start of [0, 0.5]) {
      const rise = (t + start) % 1;
      const size = 8 + rise * 12;
      const color = `rgb(255 255 255 / ${Math.sin(Math.PI * rise)})`;
      line(`M${146 + rise * 22} ${80 - rise * 54}h${size}l${-size} ${size}h${size}`, 4.5, color);
    }
  };

  const drawSpeech = () => {
    oval(176, 52, 24, 17, '#fff');
    oval(160, 68, 5, 5, '#fff');
    for (const i of [0, 1, 2])
      oval(165 + i * 11, 52 - 4 * pulse((t * 4 + 1 - i * 0.12) % 1, 0.2, 0.7), 3.6, 3.6, '#3f9f88');
  };

  ctx.save();
  if (mood === 'left') {
    ctx.translate(224, 0);
    ctx.scale(-1, 1);
  }
  drawScene();
  p.feet.forEach(([x, lift], i) => {
    oval(88 + i * 48 + x, GROUND - 3 - lift, 19, 8.5, i === 0 ? DARK_BEAK : BEAK);
  });
  at(112, GROUND - 3 - p.hop, p.lean, () => {
    ctx.scale(p.wide, p.tall);
    drawBody();
  });
  if (mood === 'sleep') drawSleep();
  if (mood === 'talk') drawSpeech();
  ctx.restore();
}

// Opened by itself, the page shows all moods moving, at three sizes and on both backgrounds; `#0.1` holds them still.
const still = Number(location.hash.slice(1));
const pictures = [112, 56, 28, 112, 56, 28].flatMap(size =>
  Object.keys(MOODS).map(mood => {
    const canvas = document.body.appendChild(document.createElement('canvas'));
    Object.assign(canvas, { width: 224, height: 224, style: `width: ${size}px` });
    return [canvas.getContext('2d'), mood];
  }),
);
function show(time) {
  for (const [ctx, mood] of pictures) draw(ctx, mood, still || (time / 4000) % 1);
  if (!still) requestAnimationFrame(show);
}
show(0);

/*
 * Compares how many frames a second the meeting page converts from an HLG stream with what a
 * minimal page manages in the same room. Each round loads the meeting page and counts its draw
 * calls, then moves the same browser page to a plain document, where `watchBarely` and
 * `convertBarely` are injected, and counts twice more: first with half floats, then with 8-bit
 * textures. The medians of the rounds become two ratios, of which only the first has a limit.
 */
import type { Page } from "playwright-core";
import { LIVE_SIZE } from "../../local/service/presenters/livePictures";
import { buildToneMapFragmentShader, VERTEX_SHADER } from "../../web/meeting/stage/hdr/toneMapShader";
import { watchBarely } from "../support/bareViewer";
import type { Bench } from "../support/bench";
import { Harness } from "../support/harness";
import { median } from "../support/median";
import { openMeeting } from "../support/meetingPeople";
import { ANDROID } from "../support/stagePixels";

const MEETING = "bench";
const ROUNDS = 2;
/** A page that has just loaded is still busy with itself. */
const SETTLE_MS = 4000;
const SECONDS = 4;

/**
 * Runs in the page: the least that converts the video's frames with these shaders. It uploads half floats as
 * the stage does, until `window.isEightBit` is set.
 */
function convertBarely([vertexSource, fragmentSource]: [string, string]): void {
  const video = document.querySelector("video");
  const canvas = document.body.appendChild(document.createElement("canvas"));
  const gl = canvas.getContext("webgl2", { alpha: false, antialias: false });
  if (!video || !gl) throw new Error("No video, or no WebGL2");
  for (const { style } of [video, canvas]) style.cssText = "position:fixed;inset:0;width:100%;height:100%";
  const program = gl.createProgram();
  for (const [type, source] of [
    [gl.VERTEX_SHADER, vertexSource],
    [gl.FRAGMENT_SHADER, fragmentSource],
  ] as const) {
    const shader = gl.createShader(type) as WebGLShader;
    gl.shaderSource(shader, source);
    gl.compileShader(shader);
    gl.attachShader(program, shader);
  }
  gl.linkProgram(program);
  // biome-ignore lint/correctness/useHookAtTopLevel: a WebGL call, not a hook
  gl.useProgram(program);
  gl.bindBuffer(gl.ARRAY_BUFFER, gl.createBuffer());
  // Four corners of a strip, each with a position and a texture coordinate. The second coordinate
  // is flipped, so the bottom left corner (-1, -1) reads (0, 1), because the first uploaded row is
  // the top of the picture.
  gl.bufferData(
    gl.ARRAY_BUFFER,
    Float32Array.of(-1, -1, 0, 1, 1, -1, 1, 1, -1, 1, 0, 0, 1, 1, 1, 0),
    gl.STATIC_DRAW,
  );
  // A corner takes 16 bytes: location 0 reads bytes 0 to 7, location 1 bytes 8 to 15.
  for (const location of [0, 1]) {
    gl.enableVertexAttribArray(location);
    gl.vertexAttribPointer(location, 2, gl.FLOAT, false, 16, location * 8);
  }
  gl.bindTexture(gl.TEXTURE_2D, gl.createTexture());
  // The default filter expects mipmaps. Without them the texture would be incomplete and sample as
  // black.
  gl.texParameteri(gl.TEXTURE_2D, gl.TEXTURE_MIN_FILTER, gl.LINEAR);
  const draw = () => {
    // A callback is good for one frame only, so each draw has to ask for the next.
    video.requestVideoFrameCallback(draw);
    // Setting a canvas size clears it and allocates it anew, so this happens only when the stream
    // changes its width. `drawsPerSecond` waits for that width.
    if (canvas.width !== video.videoWidth)
      Object.assign(canvas, { width: video.videoWidth, height: video.videoHeight });
    gl.viewport(0, 0, canvas.width, canvas.height);
    // Looked up at every frame, so setting the flag switches the running page without a reload.
    // Only the presence of the property counts, not its value.
    const [format, type] = "isEightBit" in window ? [gl.RGBA, gl.UNSIGNED_BYTE] : [gl.RGBA16F, gl.HALF_FLOAT];
    gl.texImage2D(gl.TEXTURE_2D, 0, format, gl.RGBA, type, video);
    gl.drawArrays(gl.TRIANGLE_STRIP, 0, 4);
  };
  draw();
}

/** Counts the page's draw calls once the stream has its full size. */
async function drawsPerSecond(page: Page): Promise<number> {
  await page.waitForFunction((width) => document.querySelector("canvas")?.width === width, LIVE_SIZE.width);
  await page.waitForTimeout(SETTLE_MS);
  return page.evaluate(async (seconds) => {
    let count = 0;
    const { prototype } = WebGL2RenderingContext;
    const { drawArrays } = prototype;
    // Patching the prototype also reaches contexts that exist already. The wrapper stays in place,
    // so a second count on the same page wraps the first one, but each has its own `count` and a
    // draw still adds one to it.
    prototype.drawArrays = function (...values) {
      count += 1;
      drawArrays.apply(this, values);
    };
    const startedAt = performance.now();
    await new Promise((resolve) => setTimeout(resolve, seconds * 1000));
    // The timer can fire late, so the real duration divides: 100 draws in 4100 ms are 24.4 a
    // second, not 25.
    return (count * 1000) / (performance.now() - startedAt);
  }, SECONDS);
}

const bench: Bench = {
  async measure() {
    const harness = new Harness("hdr-bench");
    try {
      await harness.open();
      const options = { viewport: LIVE_SIZE, userAgent: ANDROID };
      const page = await openMeeting(harness, "noel@example.com", MEETING, options);
      const room = Number(await harness.control.presentLive(MEETING, "hlg"));
      const pin = String((await harness.control.listSeats())[0]?.pin);
      const gateway = await harness.service.gateway();
      const shaders: [string, string] = [VERTEX_SHADER, buildToneMapFragmentShader({ transfer: "hlg" })];

      const ours: number[] = [];
      const bare: number[] = [];
      const eightBit: number[] = [];
      for (let round = 0; round < ROUNDS; round++) {
        await page.goto(`/web/meeting/${MEETING}`);
        ours.push(await drawsPerSecond(page));
        // A new document drops the meeting page's own work and the wrapped `drawArrays`, so the
        // bare page starts without either.
        await page.goto("/version.json");
        await page.evaluate(watchBarely, { wsUrl: gateway.wsUrl, token: gateway.signToken(), room, pin });
        await page.evaluate(convertBarely, shaders);
        bare.push(await drawsPerSecond(page));
        // Has to come after the half-float count, for nothing removes the flag until the next
        // round loads another document.
        await page.evaluate("window.isEightBit = true");
        eightBit.push(await drawsPerSecond(page));
      }
      return [
        {
          what: "frames converted from HDR, against a bare page",
          value: median(ours) / median(bare),
          unit: "times",
          atLeast: 0.75,
          from: `${median(ours).toFixed(1)} against ${median(bare).toFixed(1)} a second`,
        },
        {
          // Without a GPU, the half floats that keep a 10-bit stream's precision cost more than the shader.
          what: "the same, against a bare page that uploads 8-bit textures",
          value: median(ours) / median(eightBit),
          unit: "times",
          from: `${median(ours).toFixed(1)} against ${median(eightBit).toFixed(1)} a second`,
        },
      ];
    } finally {
      await harness.close();
    }
  },
};

export default bench;

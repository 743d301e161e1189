import { buildToneMapFragmentShader, type HdrSource, VERTEX_SHADER } from "./toneMapShader";

/** x, y, u, v of a triangle strip that puts the source's first row at the top. */
const QUAD = [-1, -1, 0, 1, 1, -1, 1, 1, -1, 1, 0, 0, 1, 1, 1, 0];
const VERTEX_BYTES = 16;

type Frame = HTMLVideoElement | HTMLCanvasElement | VideoFrame;

export interface ToneMapRenderer {
  /** Returns whether the canvas now holds the converted frame. */
  draw(source: Frame, width: number, height: number): boolean;
  dispose(): void;
}

function linkToneMapProgram(gl: WebGL2RenderingContext, hdr: HdrSource): WebGLProgram | null {
  const program = gl.createProgram();
  const attach = (type: GLenum, source: string): boolean => {
    const shader = gl.createShader(type);
    if (!shader) return false;
    gl.shaderSource(shader, source);
    gl.compileShader(shader);
    const isCompiled: boolean = gl.getShaderParameter(shader, gl.COMPILE_STATUS);
    if (isCompiled) gl.attachShader(program, shader);
    else console.error("[HDR-TONEMAP] Shader compile failed:", gl.getShaderInfoLog(shader));
    // An attached shader lives on until its program is deleted.
    gl.deleteShader(shader);
    return isCompiled;
  };
  if (
    attach(gl.VERTEX_SHADER, VERTEX_SHADER) &&
    attach(gl.FRAGMENT_SHADER, buildToneMapFragmentShader(hdr))
  ) {
    gl.linkProgram(program);
    if (gl.getProgramParameter(program, gl.LINK_STATUS)) return program;
    console.error("[HDR-TONEMAP] Program link failed:", gl.getProgramInfoLog(program));
  }
  gl.deleteProgram(program);
  return null;
}

/** Returns the function that uploads a frame: directly, or through a 2D canvas once the context refuses that. */
function createUploader(gl: WebGL2RenderingContext) {
  const hasHalfFloats = gl.getExtension("EXT_color_buffer_half_float") !== null;
  const [format, type] = hasHalfFloats ? [gl.RGBA16F, gl.HALF_FLOAT] : [gl.RGBA, gl.UNSIGNED_BYTE];
  const upload = (source: TexImageSource) => gl.texImage2D(gl.TEXTURE_2D, 0, format, gl.RGBA, type, source);
  let mode: "unknown" | "direct" | "staged" = "unknown";
  let staging: OffscreenCanvas | undefined;

  return (source: Frame, width: number, height: number): void => {
    if (mode !== "staged") {
      try {
        upload(source);
        // Reading the error flag waits for the GPU, so only the first frame does it.
        if (mode === "unknown") mode = gl.getError() === gl.NO_ERROR ? "direct" : "staged";
      } catch {
        mode = "staged";
      }
      if (mode === "direct") return;
    }
    staging ??= new OffscreenCanvas(width, height);
    if (staging.width !== width || staging.height !== height) Object.assign(staging, { width, height });
    staging.getContext("2d")?.drawImage(source, 0, 0, width, height);
    upload(staging);
  };
}

/** Converts HDR frames to SDR in a canvas. Returns null where WebGL2 or the shader is not to be had. */
export function createToneMapRenderer(
  canvas: HTMLCanvasElement | OffscreenCanvas,
  hdr: HdrSource,
): ToneMapRenderer | null {
  const isOffscreen = !("style" in canvas);
  const options = { alpha: false, antialias: false, preserveDrawingBuffer: isOffscreen };
  const gl = canvas.getContext("webgl2", options) as WebGL2RenderingContext | null;
  if (!gl) {
    console.error("[HDR-TONEMAP] WebGL2 unavailable");
    return null;
  }
  const program = linkToneMapProgram(gl, hdr);
  if (!program) return null;
  // biome-ignore lint/correctness/useHookAtTopLevel: a WebGL call, not a hook
  gl.useProgram(program);

  const buffer = gl.createBuffer();
  gl.bindBuffer(gl.ARRAY_BUFFER, buffer);
  gl.bufferData(gl.ARRAY_BUFFER, new Float32Array(QUAD), gl.STATIC_DRAW);
  for (const location of [0, 1]) {
    gl.enableVertexAttribArray(location);
    gl.vertexAttribPointer(location, 2, gl.FLOAT, false, VERTEX_BYTES, (location * VERTEX_BYTES) / 2);
  }

  const texture = gl.createTexture();
  gl.bindTexture(gl.TEXTURE_2D, texture);
  gl.texParameteri(gl.TEXTURE_2D, gl.TEXTURE_WRAP_S, gl.CLAMP_TO_EDGE);
  gl.texParameteri(gl.TEXTURE_2D, gl.TEXTURE_WRAP_T, gl.CLAMP_TO_EDGE);
  gl.texParameteri(gl.TEXTURE_2D, gl.TEXTURE_MIN_FILTER, gl.LINEAR);
  gl.texParameteri(gl.TEXTURE_2D, gl.TEXTURE_MAG_FILTER, gl.LINEAR);

  const upload = createUploader(gl);
  let isDisposed = false;
  return {
    draw(source, width, height) {
      if (isDisposed || !width || !height || gl.isContextLost()) return false;
      if (canvas.width !== width || canvas.height !== height) Object.assign(canvas, { width, height });
      gl.viewport(0, 0, width, height);
      upload(source, width, height);
      gl.drawArrays(gl.TRIANGLE_STRIP, 0, 4);
      return true;
    },
    dispose() {
      if (isDisposed) return;
      isDisposed = true;
      gl.deleteProgram(program);
      gl.deleteTexture(texture);
      gl.deleteBuffer(buffer);
      if (isOffscreen) gl.getExtension("WEBGL_lose_context")?.loseContext();
    },
  };
}

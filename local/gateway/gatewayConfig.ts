/**
 * Turns a folder, a port and two secrets into the text of three Janus configuration files, without
 * writing them. The secrets go between quotes as they are, so they must hold no quote or line
 * break; hexadecimal text fits.
 */
interface GatewayConfigInput {
  dir: string;
  wsPort: number;
  tokenSecret: string;
  adminKey: string;
}

const UNUSED_PLUGINS =
  "audiobridge,duktape,echotest,lua,nosip,recordplay,sip,streaming,textroom,videocall,voicemail";
const UNUSED_TRANSPORTS = "http,mqtt,nanomsg,pfunix,rabbitmq";

/**
 * Janus disables modules by the file name of their library: "lua,sip" becomes
 * "libjanus_lua.so,libjanus_sip.so".
 */
const libraries = (names: string) =>
  names
    .split(",")
    .map((name) => `libjanus_${name}.so`)
    .join(",");

/** The gateway's configuration files by name. */
export function gatewayConfig({
  dir,
  wsPort,
  tokenSecret,
  adminKey,
}: GatewayConfigInput): Record<string, string> {
  // Each key is the file name under which Janus looks for that text in its configuration folder.
  return {
    "janus.jcfg": `general: {
  configs_folder = ${JSON.stringify(dir)}
  debug_level = 4
  debug_timestamps = true
  debug_colors = false
  token_auth = true
  token_auth_secret = "${tokenSecret}"
  session_timeout = 60
}
plugins: { disable = "${libraries(UNUSED_PLUGINS)}" }
transports: { disable = "${libraries(UNUSED_TRANSPORTS)}" }
loggers: { disable = "libjanus_jsonlog.so" }
`,
    "janus.transport.websockets.jcfg": `general: {
  json = "compact"
  ws = true
  ws_port = ${wsPort}
  ws_ip = "127.0.0.1"
  wss = false
}
`,
    // With a key, clients can join rooms but neither make nor list them.
    "janus.plugin.videoroom.jcfg": `general: { admin_key = "${adminKey}" }\n`,
  };
}

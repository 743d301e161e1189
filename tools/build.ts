import { buildWeb } from "../local/build/webBuild";

// A distributed build sends no reports unless a DSN is configured.
process.env.VITE_ANALYTICS_TOKEN ??= "";
console.log(`The pages to serve: ${await buildWeb()}`);

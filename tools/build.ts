import { buildWeb } from "../local/build/webBuild";

// A build for others reports nowhere unless it is told where.
process.env.VITE_ANALYTICS_TOKEN ??= "";
console.log(`The pages to serve: ${await buildWeb()}`);

import { buildWeb } from "./webBuild";

console.log(`The pages to serve: ${await buildWeb()}`);

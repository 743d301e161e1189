import { buildRelease } from "../local/build/webBuild";

const { pages, sourceMaps } = await buildRelease();
console.log(`The pages to serve: ${pages}`);
console.log(`For crash reports, not to be served: ${sourceMaps}`);

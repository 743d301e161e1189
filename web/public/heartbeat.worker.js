// A classic script at a fixed address: it starts where module workers do not, and outlives a deployment.
let timer;

function tick() {
  self.postMessage({ type: "TICK" });
}

self.addEventListener("message", (event) => {
  const type = event.data?.type;
  if (type !== "START" && type !== "STOP") return;
  clearInterval(timer);
  if (type === "STOP") return;
  tick();
  timer = setInterval(tick, 10_000);
});

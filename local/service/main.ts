import { join } from "node:path";
import { startService } from "./startService";

const port = Number(process.env.PORT ?? 4400);
const dataDir = process.env.DATA_DIR ?? join(import.meta.dirname, "../../build/data");

try {
  const service = await startService({ port, dataDir });
  console.log(`Application  ${service.origin}\nMail box     ${service.origin}/mail`);
  for (const signal of ["SIGINT", "SIGTERM"]) {
    process.once(signal, () => void service.stop().then(() => process.exit(0)));
  }
} catch (error) {
  const isTaken = (error as NodeJS.ErrnoException).code === "EADDRINUSE";
  console.error(isTaken ? `Port ${port} is taken. Set PORT to another one.` : error);
  process.exit(1);
}

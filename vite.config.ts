import tailwindcss from "@tailwindcss/vite";
import { defineConfig } from "vite";

export default defineConfig({
  root: "web",
  publicDir: "public",
  plugins: [tailwindcss()],
  build: { outDir: "../build/web", emptyOutDir: true, target: "es2022" },
});

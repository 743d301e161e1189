/** Lies where the desktop process can use it too. */
export { withTimeout } from "../../src/shared/withTimeout";

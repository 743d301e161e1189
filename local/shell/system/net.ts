import { networkInterfaces } from "node:os";

const isOnline = (): boolean =>
  Object.values(networkInterfaces()).some((addresses) => addresses?.some(({ internal }) => !internal));

export const net = {
  isOnline,
  get online(): boolean {
    return isOnline();
  },
};

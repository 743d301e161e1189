import { networkInterfaces } from "node:os";

export const net = {
  isOnline: (): boolean =>
    Object.values(networkInterfaces()).some((addresses) => addresses?.some(({ internal }) => !internal)),
};

/**
 * Resolves once the connection has a remote description; until then it refuses candidates. A gateway that trickles
 * sends its first ones before the description.
 */
export function whenDescribed(connection: RTCPeerConnection): Promise<void> {
  return new Promise((resolve) => {
    const check = () => {
      if (!connection.remoteDescription) return;
      connection.removeEventListener("signalingstatechange", check);
      resolve();
    };
    connection.addEventListener("signalingstatechange", check);
    check();
  });
}

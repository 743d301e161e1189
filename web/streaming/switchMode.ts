export interface SwitchModeDeps {
  /** Tells the room that its real-time file is gone. */
  clearRoomPlayback: (roomId: string) => void;
}

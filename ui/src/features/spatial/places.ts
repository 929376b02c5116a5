import type { PluginScene, Pose } from './channels';

const widest = 22; // how far voices can be heard, unless the plugin sets another distance

// A person's position relative to the user, for a map that is seen from above. Both numbers are from -1 to 1:
// how far to the user's right, and how far in front of the user.
export function seenFrom(
  { x, z, yawDeg }: PluginScene['listener'],
  them: Pose,
): { right: number; ahead: number } {
  const turn = (yawDeg * Math.PI) / 180;
  const [dx, dz] = [them.x - x, them.z - z];
  const right = dx * Math.cos(turn) - dz * Math.sin(turn);
  const ahead = dx * Math.sin(turn) + dz * Math.cos(turn);
  // People who are farther away than `widest` are shown at the edge of the map.
  const scale = Math.max(widest, Math.abs(right), Math.abs(ahead));
  return { right: right / scale, ahead: ahead / scale };
}

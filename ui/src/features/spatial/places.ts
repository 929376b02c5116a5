import type { PluginScene, Pose } from './channels';

const widest = 22; // how far voices carry in a plugin's world, unless the plugin says otherwise

// The place of somebody on a plane that is seen from above, with the user looking up: from -1 to 1 to the
// user's right, and ahead.
export function seenFrom(
  { x, z, yawDeg }: PluginScene['listener'],
  them: Pose,
): { right: number; ahead: number } {
  const turn = (yawDeg * Math.PI) / 180;
  const [dx, dz] = [them.x - x, them.z - z];
  const right = dx * Math.cos(turn) - dz * Math.sin(turn);
  const ahead = dx * Math.sin(turn) + dz * Math.cos(turn);
  const scale = Math.max(widest, Math.abs(right), Math.abs(ahead)); // people farther away are at the edge
  return { right: right / scale, ahead: ahead / scale };
}

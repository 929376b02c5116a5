import { startSessions } from './sessions';
import { endShares, startShares } from './shares';
import { startTogether, stopTogether } from './together';
import { startWatching, stopWatching } from './watched';

startShares();
startWatching();
startTogether();
startSessions((server) => {
  endShares(server);
  stopWatching(server);
  stopTogether(server);
});

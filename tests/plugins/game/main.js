// A plugin for spatial sound: the user hears people from where they are in a game. The game sends the
// positions about 20 times a second to http://127.0.0.1:47800/
//   { "me": { "x": 0, "z": 0, "yawDeg": 90 }, "players": [{ "name": "Ann", "x": 3, "z": 4 }] }
import http from 'http';

const port = 47800;
const patience = 3000;

export async function activate(ctx) {
  const people = new Map(); // name in the game -> people with the same nickname, from all servers
  let lastNews = 0;

  // Searches all connected servers, since the user may look at another server than the one where they play.
  // The search for "Ann" also finds "Anna", so only exact names count.
  async function find(name) {
    const connections = await ctx.connection.listConnections();
    const found = await Promise.all(
      connections.map(async ({ connectionId }) => {
        const person = await ctx.connection.findClientByName(name, connectionId);
        return { ...person, connectionId };
      }),
    );
    return found.filter(({ nickname }) => nickname === name);
  }

  async function place({ name, ...pose }) {
    if (!people.has(name)) people.set(name, find(name));
    for (const { clientId, connectionId } of await people.get(name))
      await ctx.voice.setClientPose(clientId, pose, connectionId);
  }

  async function answer(request, response) {
    // Only browsers send an "origin", so this request comes from a web page and not from the game.
    if (request.headers.origin) return response.writeHead(403).end();
    try {
      let text = '';
      for await (const piece of request) text += piece;
      const { me, players } = JSON.parse(text);
      lastNews = Date.now();
      await Promise.all([ctx.voice.setListenerPose(me), ...players.map(place)]);
      response.end();
    } catch (error) {
      response.writeHead(500).end(error.message); // for example, if the user is connected to no server
    }
  }

  setInterval(() => {
    people.clear(); // forgets all people regularly, since they may have joined, left or changed their names
    if (lastNews === 0 || Date.now() - lastNews < patience) return;
    lastNews = 0;
    ctx.voice.resetSpatial(); // the game has sent nothing for a while, so it has ended
  }, patience);

  const server = http.createServer(answer);
  await new Promise((resolve, reject) => server.on('error', reject).listen(port, resolve));
}

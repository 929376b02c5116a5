// The program has its own way to it here, src/desktop/qt/page_bridge.js. In a browser the played backend stands for it.

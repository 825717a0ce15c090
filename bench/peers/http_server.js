// The bridge's GET /health and an endless event stream, served by Node's http module.
import http from 'node:http'

const health = JSON.stringify({ ok: true, version: '1.0.0' }) + '\n'

const server = http.createServer((request, response) => {
  if (request.url === '/events') {
    response.writeHead(200, { 'Content-Type': 'text/event-stream' })
    response.write('data: {}\n\n')
    return
  }
  response.setHeader('Content-Type', 'application/json')
  response.end(health)
})
server.listen(0, '127.0.0.1', 5000, () => console.log(`listening on http://127.0.0.1:${server.address().port}`))

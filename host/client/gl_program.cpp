/*
 * Plays the part of a client: it fills in requests and passes them to the driver through Escape.
 * Open keeps the order that the requests build on: Create stores the client number that Ask puts
 * into later requests, and MakeBuffers makes the resources that MakeContext names. Pixels and
 * packets are first copied into memory of the process, since requests carry 32-bit addresses.
 * Status 0 means success, and ~0u that an escape wasn't answered with 1.
 */
#include "host/client/gl_program.h"

namespace host {

// A class built by the protected constructor has no driver_ or desktop_ and has to override this.
ULONG GlProgram::Escape(ULONG code, ULONG inputBytes, void* input, ULONG outputBytes, void* output) {
  const InProcess here(process);
  return host::Escape(*driver_, *desktop_, code, inputBytes, input, outputBytes, output);
}

bool GlProgram::FollowWindow(bool keepsPixels) {
  ClientFollowWindow request;
  request.window = Window();
  request.keepsPixels = keepsPixels;
  uint32_t nothing = 0;
  return Escape(kEscapeFollowWindow, sizeof request, &request, sizeof nothing, &nothing) == 1;
}

uint32_t GlProgram::Create() {
  ClientCreate request;
  request.process = request.aperture = process.Id();
  request.blankEvent = reinterpret_cast<uint32_t>(blankEvent);
  request.writeEvent = reinterpret_cast<uint32_t>(writeEvent);
  ClientCreateReply reply = {};
  const uint32_t status = Ask(request, &reply);
  // Taken whatever the status is; it is 0 if the driver writes no reply.
  client = reply.client;
  return status;
}

uint32_t GlProgram::Make(uint32_t resource, const ClientResourceDescription& description,
                         ClientCreateResourceReply* reply) {
  ClientCreateResource request;
  request.description = description;
  request.resource = resource;
  return Ask(request, reply);
}

uint32_t GlProgram::MakeBuffers(uint32_t width, uint32_t height) {
  struct Buffer { uint32_t resource, flags, format; };
  // The first failure ends the loop; buffers made before it stay.
  for (const Buffer& buffer :
       {Buffer{kFront, kResourceFront, kA8R8G8B8}, {kBack, kResourceBack, kA8R8G8B8}, {kDepth, kResourceDepth, kD24S8}})
    if (const uint32_t status = Make(
            buffer.resource,
            {.flags = buffer.flags, .kind = kResourcePlain, .format = buffer.format, .width = width, .height = height}))
      return status;
  return 0;
}

uint32_t GlProgram::MakeContext(uint32_t context, ClientCreateContextReply* reply) {
  ClientCreateContext request;
  request.window = Window();
  request.target = kBack;
  request.depth = kDepth;
  request.context = context;
  return Ask(request, reply);
}

uint32_t GlProgram::Open(uint32_t width, uint32_t height) {
  if (!FollowWindow()) return ~0u;
  if (const uint32_t status = Create()) return status;
  if (const uint32_t status = MakeBuffers(width, height)) return status;
  return MakeContext();
}

// Needs side * side pixels, as the upload's box is made from side and the buffer's size from the
// vector: side 64 takes 4096 pixels, 16384 bytes. Context 1 has to exist, because Send uses it
// here.
uint32_t GlProgram::MakeTexture(uint32_t resource, uint32_t side, const std::vector<uint32_t>& pixels,
                                uint32_t format) {
  if (const uint32_t status =
          Make(resource, {.kind = kResourceTexture, .format = format, .width = side, .height = side}))
    return status;
  const uint32_t bytes = pixels.size() * 4;
  void* memory = process.Allocate(bytes);
  std::memcpy(memory, pixels.data(), bytes);
  ClientCreateBuffer buffer;
  buffer.buffer = 0xFFFF;
  buffer.kind = kBufferOfClient;
  buffer.size = bytes;
  buffer.address = reinterpret_cast<uint32_t>(memory);
  if (const uint32_t status = Ask(buffer)) return status;
  ClientTextureUpload upload = {};
  upload.buffer = buffer.buffer;
  upload.address = buffer.address;
  upload.destination = resource;
  upload.box = {0, 0, 0, LONG(side), LONG(side), 1};
  upload.isClients = 1;
  const uint32_t status = Send(GlCommands().Packet(kPacketUploads, 1, upload));
  ClientDestroyBuffer destroy;
  destroy.buffer = buffer.buffer;
  // Also done after a failed upload, whose status then goes first. The memory is freed after this,
  // since the buffer refers to its address.
  const uint32_t destroyed = Ask(destroy);
  process.Free(memory);
  return status ? status : destroyed;
}

uint32_t GlProgram::Send(const std::vector<uint32_t>& packets, uint32_t context) {
  const auto bytes = static_cast<uint32_t>(packets.size() * 4);
  // An empty list still gets an address, while its length stays 0.
  void* memory = process.Allocate(bytes ? bytes : 4);
  std::memcpy(memory, packets.data(), bytes);
  ClientExecute request;
  request.context = context;
  request.address = reinterpret_cast<uint32_t>(memory);
  request.length = bytes;
  request.mayPresent = request.mayDraw = 1;
  const uint32_t status = Ask(request);
  process.Free(memory);
  return status;
}

uint32_t GlProgram::Present(LONG width, LONG height) {
  ClientPresent request;
  request.flags = kPresentPlain;
  request.window = Window();
  request.source = kBack;
  request.destination = kFront;
  request.from = request.to = {0, 0, 0, width, height, 1};
  return Ask(request);
}

}  // namespace host
